// The DMA shim and its channels as components of the audio drivers. A channel is a FIFO that transfers samples from or
// to a block of the audio hardware.
#pragma once
#include "hub/audio/drivers/component.h"
#include "hub/framework/devices.h"

struct ShimChannelConfig {
  u8 burst = 1;  // number of samples in a transfer: 1, 2 or 4
  u8 bits = 16;  // number of bits in a sample: 8, 16 or 32
};

class ShimChannel final : public ConfiguredComponent<ShimChannelConfig> {
 public:
  // `number` identifies the channel in traces.
  constexpr ShimChannel(u32 id, ShimDirection direction, u32 number, DmaShimChannel& channel)
      : ConfiguredComponent(id, direction == ShimDirection::transmit ? u32{'stch'} : u32{'srch'}),
        transmits_(direction == ShimDirection::transmit),
        number_(number),
        channel_(channel) {}

  // Returns the number of bytes that can be read, or written to a transmitting channel.
  u32 getBytesAvailable() const { return channel_.available_bytes(); }
  u32 getFifoSize() const { return channel_.fifo_size; }
  u32 held() const { return transmits_ ? getFifoSize() - getBytesAvailable() : getBytesAvailable(); }

  // These functions transfer as much as possible, and store the number of transferred bytes in `size`.
  IoStatus readData(std::span<std::byte> buffer, u32& size);
  IoStatus writeData(Bytes data, u32& size);

 private:
  bool is_valid(const ShimChannelConfig& config) const override;
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
  IoStatus perform_reset() override;
  IoStatus attach();

  const bool transmits_;
  const u32 number_;
  DmaShimChannel& channel_;
  bool is_attached_ = false;
};

// The shim is powered while at least one channel is in use.
class AudioShim final : public Component {
 public:
  constexpr AudioShim() : Component('aush', 'shim') {}

 private:
  bool is_reference_counted() const override { return true; }
  IoStatus perform_enable(bool on) override;
};

extern ShimChannel microphone_shim_channel, output_shim_channel;
extern AudioShim audio_shim;
