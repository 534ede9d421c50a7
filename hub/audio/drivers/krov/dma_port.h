// The ports of the audio processor's DMA, which move samples between its FIFOs and its memory: twelve in each direction,
// with a word count as their configuration. They need the processor's power.
#pragma once
#include "hub/audio/drivers/component.h"
#include "hub/audio/drivers/krov/fifo_events.h"

namespace krov {
class DmaPort final : public Component, public FifoEvents {
 public:
  using Callback = void (*)(u32 events, void* context);

  static constexpr u32 kPorts = 12, kMostWords = 64;
  constexpr DmaPort(u32 number, bool receives)
      : Component(name_of(number, receives), 'ldmc'),
        FifoEvents(place_of(number, receives)),
        number_(number),
        receives_(receives) {}

  void flush() const;                                // what is left in the processor's own buffer
  bool hasRunDry() { return take(underflow) != 0; }  // since it was enabled, or since the last time

  // A single one, told of the events that it asks for.
  IoStatus registerCallback(u32 events, Callback callback, void* context);
  IoStatus enableCallback(bool on);

 private:
  struct Listener {
    u32 events = 0;
    Callback callback = nullptr;
    void* context = nullptr;
    bool is_enabled = false;
  };

  static constexpr u32 name_of(u32 number, bool receives) {
    const u32 direction = receives ? 'r' : 't';
    return number < 10 ? 'd' << 24 | 'c' << 16 | direction << 8 | ('0' + number)
                       : 'd' << 24 | direction << 16 | '1' << 8 | ('0' + number - 10);
  }
  static constexpr Place place_of(u32 number, bool receives) {
    const Place place{.status = 0x238 + 4 * number,
                      .interrupts = 0x26C + 4 * number,
                      .underflow_bit = static_cast<u8>(receives ? 2 : 3),
                      .overflow_bit = static_cast<u8>(receives ? 0 : 5)};
    return place;
  }

  std::span<std::byte> configuration() override { return std::as_writable_bytes(std::span(&words_, 1)); }
  bool accepts(Bytes configuration) const override;
  IoStatus performConfigure() override;
  IoStatus performEnable(bool on) override;
  void didStrike(u32 events) override;

  const u32 number_;
  const bool receives_;
  u32 words_ = 0;  // that it moves at once
  Listener listener_;
};

IoStatus start_dma_ports(RunLoop& run_loop);
DmaPort& dma_port(u32 number, bool receives);
}  // namespace krov
