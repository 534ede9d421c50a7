#include "sense/optical/frame.h"

extern const bool kLightComesFirst [[gnu::weak]];
constinit const bool kLightComesFirst = false;  // unless the generation says otherwise
