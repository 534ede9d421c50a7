// Ports of the audio processor's DMA, which transfer samples between its FIFOs and its memory. There are twelve in each
// direction; their configuration is the number of words in a transfer.
#pragma once
#include "hub/audio/drivers/component.h"
#include "hub/audio/drivers/krov/fifo_events.h"
#include "hub/audio/drivers/krov/power.h"

namespace krov {
class DmaPort final : public ConfiguredComponent<u32>, public FifoEvents {
 public:
  using Callback = void (*)(u32 events, void* context);

  static constexpr u32 kPortCount = 12, kMaxWords = 64;
  constexpr DmaPort(u32 number, bool receives)
      : ConfiguredComponent(
            receives ? make_block_id('dcr0', 'dr10', number) : make_block_id('dct0', 'dt10', number), 'ldmc'),
        FifoEvents(event_registers_of(number, receives)),
        number_(number),
        receives_(receives) {}

  void flush();  // discards the samples that are left in the port's queue
  // Returns whether there was an underflow since the port was enabled, or since the last call.
  bool had_underflow() { return consume(underflow) != 0; }

  // Registers the port's only callback, and the events for which it is called.
  IoStatus registerCallback(u32 events, Callback callback, void* context);
  IoStatus enable_callback(bool on);

 private:
  struct Listener {
    u32 events = 0;
    Callback callback = nullptr;
    void* context = nullptr;
    bool is_enabled = false;
  };

  static constexpr EventRegisters event_registers_of(u32 number, bool receives) {
    const EventRegisters registers{.status = 0x238 + 4 * number,
                                   .interrupts = 0x26C + 4 * number,
                                   .underflow_bit = static_cast<u8>(receives ? 2 : 3),
                                   .overflow_bit = static_cast<u8>(receives ? 0 : 5)};
    return registers;
  }

  bool is_valid(const u32& words) const override { return words && words <= kMaxWords; }
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
  IoStatus set_hardware_powered(bool on) override { return enable_power(ClockBlockId::krov, on); }
  void on_interrupt_events(u32 events) override;

  const u32 number_;
  const bool receives_;
  Listener listener_;
};

extern std::array<DmaPort, DmaPort::kPortCount> dma_senders, dma_receivers;
}  // namespace krov
