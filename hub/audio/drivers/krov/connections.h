// Connects the audio processor's FIFOs to serial units and to microphone interfaces (PDM). A connection selects the
// source of the frames, and handles errors of its FIFO.
#pragma once
#include "hub/audio/drivers/component.h"
#include "hub/audio/drivers/krov/fifo_events.h"

namespace krov {
struct FrameSource {
  static constexpr u32 kSourceOfThisConnection = ~0u;

  u32 frame_generator;  // the generator that starts the frames
  u32 mode;             // selects a group of sources; each group has one source for each connection
  // For PDM connections: number of the connection whose source to use
  u32 number = kSourceOfThisConnection;

  // These fields apply only to PDM connections with `mode` = 3, whose frames come from a pulse generator.
  u16 starts_high = 0;
  u16 pulse_width = 0;  // in clock cycles
  u32 pulse_generator = 0;
  u32 pulse_setting = 0;
};

// A connection can only be configured while it has power.
class FifoConnection final : public ConfiguredComponent<FrameSource>, public FifoEvents {
 public:
  struct Group;
  constexpr FifoConnection(const Group& group, u32 number);

  IoStatus primeFIFO();  // fills the FIFO, so that the first frames have data

 private:
  bool is_reference_counted() const override { return true; }
  bool is_valid(const FrameSource& source) const override;
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
  IoStatus set_hardware_powered(bool on) override;

  bool uses_pulse_generator() const;
  IoStatus start_pulse_generator();
  void stop_pulse_generator();
  void set_enable_bit(bool on);

  const Group& group_;
  const u32 number_;
};

extern std::array<FifoConnection, 2> pdm_senders;
extern std::array<FifoConnection, 6> pdm_receivers;
extern std::array<FifoConnection, 12> serial_senders, serial_receivers;
}  // namespace krov
