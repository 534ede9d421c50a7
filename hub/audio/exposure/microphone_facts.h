// Reads the microphone's format and calibration from its chain in the audio graph.
#pragma once
#include "hub/audio/exposure/measurement.h"
#include "hub/audio/graph/node.h"

// If one of the values cannot be read, no value is changed.
IoStatus read_microphone_info(AudioFormat& known_format, MicrophoneInfo& known_info);
