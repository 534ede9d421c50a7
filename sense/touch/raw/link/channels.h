// The channels of the sequencer that lead to the touch controller. In each run as many words come back as go out.
#pragma once
#include "sense/platform/devices.h"
#include "sense/touch/raw/link/packets.h"

constexpr u32 kTransferWords = sizeof(ZemblaTransfer) / sizeof(u32);
constexpr u32 words_for(u32 message) { return kTransferWords + message / static_cast<u32>(sizeof(u32)); }

class ControllerChannel {
 public:
  constexpr ControllerChannel(u32 number, std::span<u32> sent, std::span<u32> received)
      : number_(number), sent_(sent), received_(received) {}

  // `trigger` is the line with which the controller calls; 0: software starts each run.
  bool start(u32 trigger = 0, scm_handler done = nullptr);
  bool enable(bool on) { return _ksq_scm_enable_channel(&sequencer, number_, on) == KSQ_ST_OK; }
  void arm() { ignore(_ksq_scm_arm_interrupt(&sequencer, number_, KSQ_SCM_DONE)); }

  void set_header(const ZemblaTransfer& header) { std::memcpy(sent_.data(), &header, sizeof header); }
  std::span<u8> message() {
    return {reinterpret_cast<u8*>(&sent_[kTransferWords]), (sent_.size() - kTransferWords) * 4};
  }

  void run(u32 words);
  u32 results();
  std::span<const u8> take_result();  // the message in it

 private:
  bool prepare(u32 words);

  const u32 number_;
  const std::span<u32> sent_, received_;
};

// A whole number of cache lines each.
template <u32 kMessage>
struct ChannelBuffers {
  alignas(64) u32 sent[words_for(kMessage)] = {};
  alignas(64) u32 received[words_for(kMessage)] = {};
};
