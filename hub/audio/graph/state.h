// Power states of an audio node. From `idle` on, a node changes by one step at a time, in both directions.
#pragma once
#include <algorithm>
#include <array>
#include <optional>

#include "common/types.h"

enum class AudioState : u8 { error, init, idle, pre_warm0, pre_warm1, powered, running };

// Outside the image, a state is represented by four characters.
constexpr std::array<u32, 7> kAudioStateCodes = {'err ', 'init', 'idle', 'pw0 ', 'pw1 ', 'pwrd', 'runn'};
constexpr u32 state_code(AudioState state) { return kAudioStateCodes[static_cast<u8>(state)]; }
constexpr std::optional<AudioState> find_audio_state(u32 code) {
  const auto found = std::ranges::find(kAudioStateCodes, code);
  if (found == kAudioStateCodes.end()) return std::nullopt;
  return static_cast<AudioState>(found - kAudioStateCodes.begin());
}

constexpr AudioState next_state_towards(AudioState from, AudioState to) {
  return static_cast<AudioState>(static_cast<u8>(from) + (to > from) - (to < from));
}

// Converts a four-character code to text for the log.
struct FourCharacterText {
  constexpr explicit FourCharacterText(u32 code) {
    for (int i = 0; i < 4; ++i) {
      const char character = static_cast<char>(code >> (24 - 8 * i));
      text[i] = character >= 0x20 && character < 0x7F ? character : ' ';
    }
  }
  char text[5] = {};
};
