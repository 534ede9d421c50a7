#include "sense/optical/frame.h"

extern const bool kLightComesFirst [[gnu::weak]];
constinit const bool kLightComesFirst = false;  // some generations define it differently

extern const float kLightOfACount [[gnu::weak]];
constinit const float kLightOfACount = 2.5123e-5f;
