#include "clipboard.h"

std::unique_ptr<DesktopClipboard> DesktopClipboard::open() { return nullptr; }
