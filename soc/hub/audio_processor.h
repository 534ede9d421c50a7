// KROV, the audio processor: registers that keep what they are told, and a way for samples to the amplifier that is open
// while everything on it is powered, clocked and wanted by its firmware.
#pragma once
#include "soc/hub/serial_ports.h"
#include "soc/shim.h"

namespace soc {

class AudioProcessor {
 public:
  AudioProcessor(Chip& chip, Shim& shim, SerialPorts& serial_ports);
  AudioProcessor(const AudioProcessor&) = delete;

  using Frame = std::array<s16, 2>;                   // a sample for each channel of the amplifier
  std::vector<Frame> played;                          // all that it was given so far
  std::function<void(const Frame&, Time time)> play;  // to the amplifier

  bool has_cores = true;         // else it does not start
  bool has_stuck_units = false;  // serial ones, whose resets never end
  bool has_stuck_fifos = false;  // the same of these

  bool has_firmware() const;
  bool plays() const;

  // What went wrong and was not served yet, as the bits of their status registers.
  // Of ports of its DMA, and of connects to serial units and to microphones.
  enum class Source : u8 { dma, serial, pdm };
  void raise(Source source, u32 number, u32 events);
  u32 events(Source source, u32 number) const;

 private:
  struct Registers : Storage {
    using Clearing = u32(u64 offset);  // which bits clear themselves
    Registers(AudioProcessor& processor, Clearing& clearing) : processor(processor), clearing(clearing) {}
    u64 read(u64 offset, int width) override { return processor.read(*this, offset, width); }
    void write(u64 offset, int width, u64 value) override { processor.write(*this, offset, width, value); }

    AudioProcessor& processor;
    Clearing& clearing;
  };

  void update_line();
  void open_or_close();
  void give(std::span<const u8> frame, Time time);
  u64 read(Registers& from, u64 offset, int width);
  void write(Registers& to, u64 offset, int width, u64 value);

  Chip& chip_;
  Shim& shim_;
  SerialPorts& serial_ports_;
  Peripheral frames_{
      .unit = sizeof(Frame), .rate = 48'000, .take = [this](auto frame, Time time) { give(frame, time); }};
  Registers memory_, wrapper_, fifos_, serial_;
  bool is_open_ = false;
};

}  // namespace soc
