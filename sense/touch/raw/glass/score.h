// Returns a score for a blob. The less it resembles a finger, the higher the score.
#pragma once
#include "sense/touch/contacts/rules.h"

float touch_score(const TouchFrame& frame, const TouchBlob& blob);
