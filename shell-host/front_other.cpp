#include "front.h"

QString programInFront() { return {}; }
