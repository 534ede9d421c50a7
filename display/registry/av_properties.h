// Publishes a property of a display to the host's display drivers. Long properties are sent in several calls.
#pragma once
#include "kit/objects/object.h"

void publish_av_property(const char* key, ZLKObject& value);
