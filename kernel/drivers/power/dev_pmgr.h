// The power manager controls power, resets and clocks of the chip's blocks, which are identified by device numbers.
#pragma once
#include "kernel/devices/KSQ_device_methods.h"

struct PowerDevice {
  static constexpr u64 kNone = ~u64{0};

  u32 id = 0;                 // 0 marks the end of the table
  u64 configuration = kNone;  // offsets of the device's registers
  u64 power_state = kNone;
  u64 auxiliary = kNone;
};
using PowerRegister = u64 PowerDevice::*;

enum KSQ_device_state : u32 {
  KSQ_DEVICE_OFF = 0,
  KSQ_DEVICE_CLOCK_GATED = 1,
  KSQ_DEVICE_ON = 2,
  KSQ_DEVICE_UNKNOWN = 3,  // only returned, never accepted as an argument
};

// All operations return KSQ_ST_NOT_FOUND for an unknown device, and KSQ_ST_BAD_STATE if the device lacks the register
// that the operation needs.
struct PowerManager : KSQ_dev_handle {
  constexpr PowerManager(const RegisterWindow& window, const PowerDevice* table);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status find(u32 id, PowerDevice* device) const;

  KSQ_status set_state(u32 id, u32 state);  // waits until the device has reached the state
  KSQ_status get_state(u32 id, u32* state);
  KSQ_status set_secondary_state(u32 id, u32 state);
  KSQ_status get_secondary_state(u32 id, u32* state);
  // Sets or clears the device's request bit, and waits until the device is no longer busy.
  KSQ_status set_power_request(u32 id, bool on);
  KSQ_status reset(u32 id, u64 microseconds, bool power_on);
  KSQ_status set_bit13(u32 id, u32 value);  // 1 sets the bit, any other value clears it
  template <unsigned bit>                   // `bit` is 8 or 9; events remain set until they are cleared
  KSQ_status get_event(u32 id, u32* happened, bool clear);

  // Changes the bits of `mask`. After a change of the configuration register, waits for the device.
  KSQ_status modify_field(u32 id, PowerRegister reg, u32 mask, u32 value);

  // Access bits `first` to `last` of a device register. If this is a single bit, set() sets it for any value except 0.
  template <PowerRegister where, unsigned first, unsigned last = first>
  KSQ_status set(u32 id, u32 value) {
    using Bits = Field32<first, last>;
    if (first == last) value = value != 0;
    return value > Bits::mask ? KSQ_ST_INVALID : modify_field(id, where, Bits::in_place, value << first);
  }
  template <PowerRegister where, unsigned first, unsigned last = first>
  KSQ_status get(u32 id, u32* value) {
    const KSQ_status status = read_word(id, where, value);
    if (status == KSQ_ST_OK) *value = *value >> first & Field32<first, last>::mask;
    return status;
  }

  struct Methods {
    static constexpr DeviceMethod<3, KSQ_status(u32 id, u32 state)> set_state{};
  };

  const PowerDevice* devices;

 private:
  KSQ_status find_register(u32 id, PowerRegister reg, u64* offset) const;
  KSQ_status read_word(u32 id, PowerRegister reg, u32* word);
  template <typename Condition>
  KSQ_status wait_until(u32 id,
                        Condition condition);  // waits until the power-state register meets the condition
};

extern const KSQ_dev_method kPowerManagerMethods[33];
constexpr PowerManager::PowerManager(const RegisterWindow& window, const PowerDevice* table)
    : KSQ_dev_handle(window, kPowerManagerMethods), devices(table) {}

extern PowerManager KSQ_dev_pmgr;  // defined by images that use it

KSQ_status _ksq_pmgr_platform_init();  // called before all other initialisation
KSQ_status _ksq_pmgr_find_device(u32 id, PowerDevice* device);
KSQ_status _ksq_pmgr_set_target_state(u32 id, u32 state);
KSQ_status _ksq_pmgr_set_ps_bit28(u32 id, bool on);
KSQ_status _ksq_pmgr_reset_device(u32 id);
