#pragma once

#include <QtCore/QJsonArray>

class Link;

/// Answers the few questions for which the program stops and waits: is this shortcut free, where is the pointer. They
/// have a thread and a connection to the display of their own, so that a busy window never holds the program up. The
/// thread also holds the global shortcuts and tells the link when one is pressed.
///
/// Gives the numbers of the descriptors that the program opens to ask and to read; none where it can't be done.
QJsonArray startAnswering(Link &link);
