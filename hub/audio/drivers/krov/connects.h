// Ties the audio processor's FIFOs to serial units and to microphone interfaces (PDM).
#pragma once
#include <span>

#include "common/io_status.h"

namespace krov {
struct Connect {
  enum Kind : u8 { serial, pdm };
  static constexpr u8 kOwn = 0xFF;

  Kind kind;
  bool transmits;
  u8 index;
  u8 frame_generator;      // which starts its frames,
  u8 mode;                 // and follows one of this group:
  u8 frame_source = kOwn;  // the connect's own, or for PDM another one
};

bool isValidConfig(const Connect& connect);

// On with power, in this order; all of them or none. Counted.
IoStatus enable(std::span<const Connect> connects, bool on);

struct ConnectEvents {
  bool underflow, overflow;
};
ConnectEvents take_events(const Connect& connect);  // since it was enabled, or since the last time
}  // namespace krov
