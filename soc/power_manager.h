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
  // Throws if the device of this power-state register is off or held in reset, or if its clock is off, because a real
  // chip hangs when the registers of such a device are accessed. `clock` is the offset of the clock's register, if the
  // device has one of its own.
  void check_power_on(u64 offset, u64 clock = 0) const;
  // The parent of each device that has one, both as offsets of power-state registers. A device must not be on while its
  // parent is off.
  std::map<u64, u64> parents;
  // Called when a device begins to change its state. Must call `follow` at once or later; then the device has reached the
  // requested state. If empty, all devices change their states immediately.
  std::function<void(u64 offset, std::function<void()> follow)> delay;
  void raise_events(u64 offset, u32 events);  // sets event bits in a power-state register
  void hold(u64 offset, bool on);             // while held, the device does not follow its register
  // Registers functions that are called when the device of a power-state register is switched off or on, or when its
  // reset begins or ends. The first one should reset the device's registers.
  void connect(
      u64 offset, std::function<void()> on_power_off, std::function<void()> on_power_on = [] {});

 private:
  void check_parents() const;
  // Stores the state of a device, and calls its functions if it begins or ceases to work.
  void change_state(u64 offset, PowerState before, PowerState now);
  void follow_register(u64 offset);  // lets the device reach the requested state, unless its register is held

  std::vector<RegisterRange> power_states_, configurations_;
  std::set<u64> held_;
  struct Block {
    std::function<void()> on_power_off, on_power_on;
  };
  std::map<u64, std::vector<Block>> blocks_;  // indexed by the power-state register's offset
};

// What a device needs from the power manager: offsets of its power-state register and of its clock's register.
struct PowerSupply {
  u64 power_state, clock = 0;  // 0: the device has no clock of its own
};

// Wraps the registers of a device. Before each access, `check` throws if the device has no power or clock.
class PoweredDevice : public Device {
 public:
  PoweredDevice(Device& block, std::function<void()> check) : block_(block), check_(std::move(check)) {}

  u64 read(u64 offset, int width) override {
    check_();
    return block_.read(offset, width);
  }
  void write(u64 offset, int width, u64 value) override {
    check_();
    block_.write(offset, width, value);
  }

 private:
  Device& block_;
  const std::function<void()> check_;
};

}  // namespace soc
