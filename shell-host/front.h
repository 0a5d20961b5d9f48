#pragma once

#include <QtCore/QString>

/// The name of the program whose window has the focus. Empty where the desktop keeps it to itself.
QString programInFront();
