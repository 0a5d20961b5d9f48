#include "asks.h"

QJsonArray startAnswering(Link &) { return {}; }
