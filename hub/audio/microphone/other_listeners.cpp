// Listener nodes for speech recognition and for other coprocessors.
#include "hub/audio/microphone/listener.h"

namespace {
constinit ListenerNode voice, coprocessors(2);
}

AUDIO_NODE(vt0, voice);
AUDIO_NODE(prov, coprocessors);
