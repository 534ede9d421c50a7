// The channels to the controller of the raw glass. Each transfer begins with a header.
#pragma once
#include "sense/touch/device/controller_channel.h"
#include "sense/touch/raw/link/packets.h"

constexpr u32 kTransferWordCount = sizeof(ZemblaTransfer) / sizeof(u32);
constexpr u32 transfer_words_for(u32 message) {
  return kTransferWordCount + message / static_cast<u32>(sizeof(u32));
}

class ZemblaChannel : public TouchControllerChannel {
 public:
  using TouchControllerChannel::TouchControllerChannel;

  void set_header(const ZemblaTransfer& header) { std::memcpy(sent_.data(), &header, sizeof header); }
  std::span<u8> message() {
    return {reinterpret_cast<u8*>(&sent_[kTransferWordCount]),
            (sent_.size() - kTransferWordCount) * sizeof(u32)};
  }
  std::span<const u8> pop_message() {
    const auto words = pop_result().subspan(kTransferWordCount);
    return {reinterpret_cast<const u8*>(words.data()), words.size_bytes()};
  }
};

// The buffers are aligned to cache lines, which they do not share with other data.
template <u32 kMessage>
struct ChannelBuffers {
  alignas(64) u32 sent[transfer_words_for(kMessage)] = {};
  alignas(64) u32 received[transfer_words_for(kMessage)] = {};
};
