#include "sense/optical/frame.h"

extern const bool kLightComesFirst [[gnu::weak]];
constinit const bool kLightComesFirst = false;  // unless the generation says otherwise

extern const float kLightOfACount [[gnu::weak]];
constinit const float kLightOfACount = 2.5123e-5f;
