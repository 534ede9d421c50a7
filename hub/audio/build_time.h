// Build time of the audio service, for its log.
#pragma once

extern const char audio_build_time[];
