// Underflow and overflow events of the audio processor's FIFOs. All FIFOs share an interrupt line, which is enabled
// while at least one of them uses it.
#pragma once
#include "common/io_status.h"
#include "common/list.h"
#include "hub/audio/drivers/krov/interrupt_storm_detector.h"

class RunLoop;

namespace krov {
void start_fifo_events(RunLoop& run_loop);

class FifoEvents : public Link<FifoEvents> {
 public:
  enum Event : u32 { underflow = 1, overflow = 2, all_events = 3 };

  // Two registers with a bit for each event. They may also contain bits of other FIFOs.
  struct EventRegisters {
    u32 status, interrupts;
    u8 underflow_bit, overflow_bit;
  };
  constexpr explicit FifoEvents(const EventRegisters& registers) : registers_(registers) {}

  // Returns which of these events have occurred since the last call, or since the FIFO was enabled.
  u32 consume(u32 events);

  void maskInterrupt(u32 events, bool masked) const;
  void clearInterrupt(u32 events) const;
  void handle_interrupt();

 protected:
  ~FifoEvents() = default;

  // enable_events() must be called before the FIFO is switched on or off, and discard_old_events() afterwards. `on` is
  // the FIFO's new state.
  IoStatus enable_events(bool on, u32 events = all_events);
  void discard_old_events(bool on);

  virtual void on_interrupt_events(u32 /*events*/) {}

 private:
  u32 register_bits_of(u32 events) const;
  u32 read_events() const;

  const EventRegisters registers_;
  u32 occurred_ = 0;
  bool is_listening_ = false;
  InterruptStormDetector guard_;
};
}  // namespace krov
