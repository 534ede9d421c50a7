// The DMA shim, and its channels, as the audio drivers speak of them: FIFOs that take samples out of a block, or bring them there.
#pragma once
#include "hub/audio/drivers/component.h"
#include "hub/framework/devices.h"

struct ShimChannelConfig {
  u8 burst = 1;  // samples that move at once: 1, 2 or 4
  u8 bits = 16;  // of a sample: 8, 16 or 32
};

class ShimChannel final : public ConfiguredComponent<ShimChannelConfig> {
 public:
  // The number is the one that traces know it by.
  constexpr ShimChannel(u32 id, ShimDirection direction, u32 number, DmaShimChannel& channel)
      : ConfiguredComponent(id, direction == ShimDirection::transmit ? u32{'stch'} : u32{'srch'}),
        transmits_(direction == ShimDirection::transmit),
        number_(number),
        channel_(channel) {}

  u32 getBytesAvailable() const { return channel_.available(); }  // that wait, or that there is room for
  u32 getFifoSize() const { return channel_.fifo_size; }
  u32 held() const { return transmits_ ? getFifoSize() - getBytesAvailable() : getBytesAvailable(); }

  // As much as there is, or as there is room for. Says how many bytes.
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

// Powered while somebody moves data through it.
class AudioShim final : public Component {
 public:
  constexpr AudioShim() : Component('aush', 'shim') {}

 private:
  bool is_counted() const override { return true; }
  IoStatus perform_enable(bool on) override;
};

extern ShimChannel microphone_shim_channel, output_shim_channel;
extern AudioShim audio_shim;
