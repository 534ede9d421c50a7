// The two serial audio ports with their four units. What is written into a unit's FIFO leaves with the frames by the data
// pins that it is on, as fast as the clocks say; what is heard fills the other FIFO.
//
//   machine.board.serial_ports.hear = [](u32 unit, u64 number) { return 100 * unit + number; };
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

  std::vector<u32> sent[2];  // samples, by the pin of each port
  std::function<u32(u32 unit, u64 number)> hear = [](u32, u64) { return 0; };

  u64 frame_rate(u32 port) const;     // of its generator; 0 while that has no clock
  bool reaches_pins(u32 port) const;  // its data with both clocks
  // Which transmitters of the audio processor are on the port's pin, a bit for each.
  u32 processor_outputs(u32 port) const;
  std::function<void()> changed;  // any of that, perhaps

 private:
  static constexpr u32 kUnits = 4, kDepth = 64;

  struct Ports : Storage {
    explicit Ports(SerialPorts& all) : all(all) {}
    void write(u64 offset, int width, u64 value) override;
    SerialPorts& all;
  };
  struct Fifos : Storage {
    explicit Fifos(SerialPorts& all) : all(all) {}
    u64 read(u64 offset, int width) override;
    void write(u64 offset, int width, u64 value) override;
    SerialPorts& all;
  };
  struct Unit {
    std::deque<u32> to_send, received;
    u64 heard = 0;  // samples
  };
  struct Frames {
    u64 rate = 0;
    Time started = 0;
    u64 count = 0;  // since then
  };

  void catch_up();
  void send_frame(u32 unit);
  void hear_frame(u32 unit);
  u32 in_unit(u32 unit, u64 offset) const;

  Chip& chip_;
  Ports ports_{*this};
  Fifos fifos_{*this};
  std::array<Unit, kUnits> units_;
  std::array<Frames, 2> frames_;
};

}  // namespace soc
