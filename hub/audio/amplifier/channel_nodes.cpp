// 'am1 ', 'am2 ', 'am12': the amplifier's channels, the first, the second and both.
#include "hub/audio/graph/node.h"

namespace {
class AmplifierChannelNode final : public AudioNode {};

constinit AmplifierChannelNode first, second, both;
}  // namespace

AUDIO_NODE(am1, first);
AUDIO_NODE(am2, second);
AUDIO_NODE(am12, both);
