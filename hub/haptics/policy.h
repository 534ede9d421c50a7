// Which requests wait until the amplifiers can play them. While one is played it is the first.
#pragma once
#include <array>

#include "common/io_status.h"
#include "common/value_ring.h"
#include "hub/haptics/amplifier.h"

struct HapticsPlayRequest {
  s32 gains[kHapticChannels];
  u32 assets[kHapticChannels];
  u16 silence[kHapticChannels];
  u32 client;
  std::array<HapticsAmp*, kHapticChannels> amplifiers;  // that play it
  u8 amplifier_count;
  u32 word;  // the client and the request's number
  u64 time;
};

class HapticsPolicy {
 public:
  static constexpr u32 kFirstValue = 12, kSecondValue = 50;              // only told to the host
  static constexpr u32 powerDownDelay(u32 /*amplifier*/) { return 35; }  // milliseconds
  static constexpr AmplifierEvent holdEvent() { return kPowerUp; }

  // A detent plays only if nothing else does. The host's request waits behind a detent that is being played, and takes
  // the place of everything that is not.
  IoStatus enqueue(const HapticsPlayRequest& request, bool is_playing);
  const HapticsPlayRequest* peek() const { return queue_.is_empty() ? nullptr : &queue_[0]; }
  HapticsPlayRequest pop();
  u32 count() const { return queue_.count(); }

 private:
  ValueRing<HapticsPlayRequest, 2> queue_;
};
