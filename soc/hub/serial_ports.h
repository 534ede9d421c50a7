// Model of the two serial audio ports with their four units. Each unit has a FIFO for sending and a FIFO for receiving.
// With each frame, samples of the sending FIFO are sent through the connected data pins, and received samples are
// written to the receiving FIFO. The clocks determine the frame rate.
//
//   machine.board.serial_ports.input = [](u32 unit, u64 number) { return 100 * unit + number; };
//   ... EXPECT_EQ(machine.board.serial_ports.sent[1], samples);
#pragma once
#include <array>
#include <deque>
#include <functional>
#include <vector>

#include "soc/chip.h"

namespace soc {

class SerialPorts {
 public:
  explicit SerialPorts(Chip& chip);
  SerialPorts(const SerialPorts&) = delete;

  std::vector<u32> sent[2];  // samples that were sent through the data pin of each port
  std::function<u32(u32 unit, u64 number)> input = [](u32, u64) { return 0; };

  u64 frame_rate(u32 port) const;  // rate of the port's frame generator in hertz; 0 while it has no clock
  bool is_connected_to_pins(
      u32 port) const;  // whether the port's data and both its clocks are connected to pins
  // Returns the transmitters of the audio processor that are connected to the port's pin, one bit each.
  u32 connected_processor_outputs(u32 port) const;
  std::function<void()> changed;  // called when one of these values may have changed

 private:
  static constexpr u32 kUnitCount = 4, kFifoDepth = 64;

  struct PortRegisters : RegisterStorage {
    explicit PortRegisters(SerialPorts& all) : all(all) {}
    void write(u64 offset, int width, u64 value) override;
    void power_off() override;
    SerialPorts& all;
  };
  struct FifoRegisters : RegisterStorage {
    explicit FifoRegisters(SerialPorts& all) : all(all) {}
    u64 read(u64 offset, int width) override;
    void write(u64 offset, int width, u64 value) override;
    SerialPorts& all;
  };
  struct Unit {
    std::deque<u32> to_send, received;
    u64 received_samples = 0;  // number of received samples
  };
  struct FrameGenerator {
    u64 rate = 0;
    Time started = 0;
    u64 count = 0;  // frames since `started`
  };

  void transfer_until_now();
  void update_frame_rates();
  void send_frame(u32 unit);
  void receive_frame(u32 unit);
  u32 unit_register(u32 unit, u64 offset) const;

  Chip& chip_;
  PortRegisters ports_[2] = {PortRegisters(*this), PortRegisters(*this)};
  FifoRegisters fifos_{*this};
  std::array<Unit, kUnitCount> units_;
  std::array<FrameGenerator, 2> frames_;
};

}  // namespace soc
