// What a display says of itself, for the host's drivers of displays. It may be long, so it travels in pieces.
#pragma once
#include "kit/objects/object.h"

void publish_av_property(const char* key, ZLKObject& value);
