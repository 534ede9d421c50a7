// Ties the audio processor's FIFOs to serial units and to microphone interfaces (PDM): it says whose frames start theirs,
// and hears what goes wrong with them.
#pragma once
#include "hub/audio/drivers/component.h"
#include "hub/audio/drivers/krov/fifo_events.h"

namespace krov {
struct FrameSource {
  static constexpr u32 kOwn = ~0u;

  u32 frame_generator;  // which starts its frames,
  u32 mode;             // and follows one of this group:
  u32 number = kOwn;    // the connect's own; of PDM also another one

  // Only for the last mode of PDM, whose frames come from a generator of pulses
  u16 starts_high = 0;
  u16 pulse_width = 0;  // clocks
  u32 pulse_generator = 0;
  u32 pulse_setting = 0;
};

// It is configured while it has power.
class Connect final : public ConfiguredComponent<FrameSource>, public FifoEvents {
 public:
  struct Group;
  constexpr Connect(const Group& group, u32 number);

  IoStatus primeFIFO();  // so that its first frames find something

 private:
  bool is_counted() const override { return true; }
  bool is_valid(const FrameSource& source) const override;
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
  IoStatus perform_power(bool on) override;

  bool follows_pulses() const;
  IoStatus start_pulses();
  void stop_pulses();
  void enable_bit(bool on);

  const Group& group_;
  const u32 number_;
};

extern std::array<Connect, 2> pdm_senders;
extern std::array<Connect, 6> pdm_receivers;
extern std::array<Connect, 12> serial_senders, serial_receivers;
}  // namespace krov
