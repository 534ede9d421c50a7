// Model of KROV, the audio processor: registers that store their values, and a path for samples to the amplifier. The
// path is open while all its parts are powered, clocked and enabled by the firmware.
#pragma once
#include "soc/hub/serial_ports.h"
#include "soc/shim.h"

namespace soc {

class AudioProcessor {
 public:
  AudioProcessor(Chip& chip, Shim& shim, SerialPorts& serial_ports);
  AudioProcessor(const AudioProcessor&) = delete;

  using Frame = std::array<s16, 2>;                   // a sample for each channel of the amplifier
  std::vector<Frame> played;                          // all frames sent to the amplifier
  std::function<void(const Frame&, Time time)> play;  // receives each frame for the amplifier

  bool has_cores = true;         // if false, the processor does not start
  bool has_stuck_units = false;  // resets of the serial units never finish
  bool has_stuck_fifos = false;  // resets of the FIFOs never finish

  bool has_firmware() const;
  bool is_playing() const;

  // Functions for pending errors, which are bits of status registers. The errors come from ports of the DMA, or from
  // connections to serial units and microphones.
  enum class Source : u8 { dma, serial, pdm };
  void raise(Source source, u32 number, u32 events);
  u32 events(Source source, u32 number) const;

 private:
  struct Registers : RegisterStorage {
    using SelfClearingBits = u32(u64 offset);  // returns the bits that clear themselves
    Registers(AudioProcessor& processor, SelfClearingBits& clearing)
        : processor(processor), clearing(clearing) {}
    u64 read(u64 offset, int width) override { return processor.read(*this, offset, width); }
    void write(u64 offset, int width, u64 value) override { processor.write(*this, offset, width, value); }
    void power_off() override;

    AudioProcessor& processor;
    SelfClearingBits& clearing;
  };

  void update_interrupt_line();
  void update_output();
  void output_frame(std::span<const u8> frame, Time time);
  u64 read(Registers& from, u64 offset, int width);
  void write(Registers& to, u64 offset, int width, u64 value);

  Chip& chip_;
  Shim& shim_;
  SerialPorts& serial_ports_;
  Peripheral frames_{.unit = sizeof(Frame), .rate = 48'000, .on_transmit = [this](auto frame, Time time) {
                       output_frame(frame, time);
                     }};
  Registers memory_, wrapper_, fifos_, serial_;
  bool is_open_ = false;
};

}  // namespace soc
