// The power manager: a power-state register per device, and configuration registers that never stay busy.
#pragma once
#include <functional>
#include <map>
#include <set>
#include <vector>

#include "common/fields.h"
#include "soc/storage.h"

namespace soc {

class PowerManager : public Storage {
 public:
  union PowerState {
    u32 word = 0;
    Field32<0, 3> target;
    Field32<4, 7> actual;
    Field32<8, 9> events;  // written 1 to clear
    Bit32<10> request;
    Bit32<11> busy;
    Bit32<31> reset;
  };
  struct Range {
    u64 first, last;  // offsets of the first and the last register
  };

  // Where the window has power-state registers and configuration registers; all others are plain.
  PowerManager(std::vector<Range> power_states, std::vector<Range> configurations);

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;
  bool is_on(u64 offset) const;               // what belongs to a power-state register
  void expect_on(u64 offset) const;           // a chip hangs if its registers are used without power
  void raise_events(u64 offset, u32 events);  // status bits of a power-state register
  void hold(u64 offset, bool on);             // what belongs to a register does not follow until it is let go
  // Blocks lose their registers when what belongs to a power-state register goes off.
  void connect(u64 offset, std::function<void()> lose_power);

 private:
  std::vector<Range> power_states_, configurations_;
  std::set<u64> held_;
  std::map<u64, std::vector<std::function<void()>>> blocks_;  // by what powers them
};

// The registers of a block that needs power.
class PoweredDevice : public Device {
 public:
  PoweredDevice(const PowerManager& manager, u64 power_state, Device& block)
      : manager_(manager), power_state_(power_state), block_(block) {}

  u64 read(u64 offset, int width) override {
    manager_.expect_on(power_state_);
    return block_.read(offset, width);
  }
  void write(u64 offset, int width, u64 value) override {
    manager_.expect_on(power_state_);
    block_.write(offset, width, value);
  }

 private:
  const PowerManager& manager_;
  const u64 power_state_;
  Device& block_;
};

}  // namespace soc
