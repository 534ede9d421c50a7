// When the audio service was built, for people who read its log.
#pragma once

extern const char audio_build_time[];
