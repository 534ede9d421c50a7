// Queue of haptic requests that wait until the amplifiers can play them. The first request may already be playing.
#pragma once
#include <array>

#include "common/io_status.h"
#include "common/value_ring.h"
#include "hub/haptics/amplifier.h"

struct HapticsPlayRequest {
  s32 gains[kHapticChannelCount];
  u32 assets[kHapticChannelCount];
  u16 silence[kHapticChannelCount];
  u32 client;
  std::array<HapticsAmp*, kHapticChannelCount> amplifiers;  // the amplifiers that play the request
  u8 amplifier_count;
  u32 word;  // client and number of the request, combined in one word
  u64 time;
};

class HapticsPolicy {
 public:
  // The host can read these values (kFirstPolicyValue, kSecondPolicyValue); the hub does not use them.
  static constexpr u32 kFirstValue = 12, kSecondValue = 50;
  static constexpr u32 powerDownDelay(u32 /*amplifier*/) { return 35; }  // in milliseconds
  static constexpr AmplifierEvent holdEvent() { return kPowerUp; }

  // Adds a request. A detent (a click of the rotary input) is only accepted if the queue is empty. A request of the
  // host waits behind a playing detent, and replaces all requests that are not playing yet.
  IoStatus enqueue(const HapticsPlayRequest& request, bool is_playing);
  const HapticsPlayRequest* peek() const { return queue_.is_empty() ? nullptr : &queue_[0]; }
  HapticsPlayRequest pop();
  u32 count() const { return queue_.count(); }

 private:
  ValueRing<HapticsPlayRequest, 2> queue_;
};
