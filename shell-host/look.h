#pragma once

/// Menus and dialogs in the desktop's colour scheme; the pages' media queries follow it too.
void applyLook(bool dark);
