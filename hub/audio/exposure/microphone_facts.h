// What levels are computed with, as the microphone's own chain tells it.
#pragma once
#include "hub/audio/exposure/measurement.h"
#include "hub/audio/graph/node.h"

// If one cannot be had, nothing changes.
IoStatus read_microphone_facts(AudioFormat& known_format, MicrophoneFacts& known_facts);
