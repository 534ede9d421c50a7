// Chains for the haptic motor and for the speaker. This image does not send the speaker's samples: the audio processor
// gets them from other hardware.
#include "hub/audio/graph/chain.h"

namespace {
using enum AudioNodeId;

struct OutputChain final : AudioChain {
  using AudioChain::AudioChain;
};

constinit OutputChain haptics({.up = {am2, apsr, krov, hpct, hpdt}, .down = {am2, hpdt, hpct, krov, apsr}});
constinit OutputChain debugged_haptics({.up = {apsr, hddt, krov}, .down = {hddt, krov, apsr}});
constinit OutputChain speaker({.up = {am1, apsr, krov, addt}, .down = {am1, addt, krov, apsr}});
}  // namespace

AUDIO_NODE(aph, haptics);
AUDIO_NODE(aphd, debugged_haptics);
AUDIO_NODE(apa, speaker);
