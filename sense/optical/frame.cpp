#include "sense/optical/frame.h"

extern const bool kLightComesFirst [[gnu::weak]];
constinit const bool kLightComesFirst = false;  // the second generation defines it as true

extern const float kLightOfACount [[gnu::weak]];
constinit const float kLightOfACount = 2.5123e-5f;
