// The power manager. It has a power-state register for each device, and configuration registers. Tests can hold a
// register: a device then does not follow its power-state register, and a configuration register reports that it is
// busy.
#pragma once
#include <functional>
#include <map>
#include <set>
#include <vector>

#include "common/fields.h"
#include "soc/storage.h"

namespace soc {

class PowerManager : public RegisterStorage {
 public:
  union PowerState {
    u32 word = 0;
    Field32<0, 3> target;
    Field32<4, 7> actual;
    Field32<8, 9> events;  // cleared by writing 1
    Bit32<10> request;
    Bit32<11> busy;
    Bit32<31> reset;
  };
  struct RegisterRange {
    u64 first, last;  // offset of the first and the last register
  };

  // The ranges contain the power-state registers and the configuration registers. All other registers only store
  // values.
  PowerManager(std::vector<RegisterRange> power_states, std::vector<RegisterRange> configurations);

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;
  bool is_on(u64 offset) const;  // whether the device of this power-state register is on
  // Throws if the device of this power-state register is off, because a real chip hangs when the registers of such a
  // device are accessed.
  void check_power_on(u64 offset) const;
  void raise_events(u64 offset, u32 events);  // sets event bits in a power-state register
  void hold(u64 offset, bool on);             // while held, the device does not follow its register
  // Registers functions that are called when the device of a power-state register is switched off or on. The first one
  // should reset the device's registers.
  void connect(
      u64 offset, std::function<void()> on_power_off, std::function<void()> on_power_on = [] {});

 private:
  std::vector<RegisterRange> power_states_, configurations_;
  std::set<u64> held_;
  struct Block {
    std::function<void()> on_power_off, on_power_on;
  };
  std::map<u64, std::vector<Block>> blocks_;  // indexed by the power-state register's offset
};

// Wraps the registers of a device. Accesses without power throw.
class PoweredDevice : public Device {
 public:
  PoweredDevice(const PowerManager& manager, u64 power_state, Device& block)
      : manager_(manager), power_state_(power_state), block_(block) {}

  u64 read(u64 offset, int width) override {
    manager_.check_power_on(power_state_);
    return block_.read(offset, width);
  }
  void write(u64 offset, int width, u64 value) override {
    manager_.check_power_on(power_state_);
    block_.write(offset, width, value);
  }

 private:
  const PowerManager& manager_;
  const u64 power_state_;
  Device& block_;
};

}  // namespace soc
