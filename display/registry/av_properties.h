// Publishes a property of a display for the host's display drivers. It may be long, so it is sent in several pieces.
#pragma once
#include "kit/objects/object.h"

void publish_av_property(const char* key, ZLKObject& value);
