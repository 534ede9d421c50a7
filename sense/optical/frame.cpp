#include "sense/optical/frame.h"

extern const bool kLitValueIsFirst [[gnu::weak]];
constinit const bool kLitValueIsFirst = false;  // the second generation defines it as true

extern const float kLightPerAdcCount [[gnu::weak]];
constinit const float kLightPerAdcCount = 2.5123e-5f;
