// How little a blob looks like a finger.
#pragma once
#include "sense/touch/contacts/rules.h"

float touch_score(const TouchFrame& frame, const TouchBlob& blob);
