// Reads the microphone's calibration from its chain.
#pragma once
#include "hub/audio/exposure/measurement.h"
#include "hub/audio/graph/node.h"

// If one value cannot be read, none is changed.
IoStatus read_microphone_facts(AudioFormat& known_format, MicrophoneFacts& known_facts);
