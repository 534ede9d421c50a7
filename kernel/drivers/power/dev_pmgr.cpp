#include "kernel/drivers/power/dev_pmgr.h"

#include "kernel/core/interrupts.h"
#include "kernel/devices/method_run.h"
#include "kernel/time/timer.h"

namespace {
constexpr PowerRegister kConfiguration = &PowerDevice::configuration;
constexpr PowerRegister kPowerState = &PowerDevice::power_state;
constexpr PowerRegister kAuxiliaryRegister = &PowerDevice::auxiliary;
using Manager = PowerManager;
}  // namespace

// clang-format off
// The number at the end of each line is the position of its first method.
KSQ_METHODS kPowerManagerMethods[33] = {
    method<&Manager::control>, _ksq_dev_bad_method, _ksq_dev_bad_method,                           // 0
    method<&Manager::set_state>, method<&Manager::get_state>,                                      // 3
    method<&Manager::set_secondary_state>, method<&Manager::get_secondary_state>,                        // 5
    method<&Manager::set<kPowerState, 28>>, method<&Manager::get<kPowerState, 28>>,                // 7
    method<&Manager::set_power_request>, method<&Manager::get<kPowerState, 10>>,                         // 9
    method<&Manager::set_bit13>, method<&Manager::get<kPowerState, 13>>,                           // 11
    method<&Manager::get_event<8>>, method<&Manager::get_event<9>>,                                // 13
    method<&Manager::set<kPowerState, 31>>, method<&Manager::reset>,                               // 15
    method<&Manager::set<kConfiguration, 31>>, method<&Manager::get<kConfiguration, 31>>,          // 17
    method<&Manager::set<kConfiguration, 12>>, method<&Manager::get<kConfiguration, 12>>,          // 19
    method<&Manager::set<kConfiguration, 24, 27>>, method<&Manager::get<kConfiguration, 24, 27>>,  // 21
    method<&Manager::set<kConfiguration, 0, 4>>, method<&Manager::get<kConfiguration, 0, 4>>,      // 23
    method<&Manager::set<kAuxiliaryRegister, 31>>, method<&Manager::get<kAuxiliaryRegister, 31>>,                  // 25
    method<&Manager::set<kAuxiliaryRegister, 28, 29>>, method<&Manager::get<kAuxiliaryRegister, 28, 29>>,          // 27
    method<&Manager::set<kPowerState, 29>>, method<&Manager::get<kPowerState, 29>>,                // 29
    method<&Manager::set<kConfiguration, 29>>, method<&Manager::get<kConfiguration, 29>>,          // 31
};
// clang-format on

namespace {
union PowerState {
  u32 word = 0;
  Field32<0, 3> target;
  Field32<4, 7> actual;
  Field32<8, 9> events;  // cleared by writing 1
  Bit32<10> request;
  Bit32<11> busy;
  Field32<16, 19> second;
  Bit32<31> reset;
};
union Configuration {
  u32 word = 0;
  Bit32<30> busy;
};

constexpr u32 kPowerStateCodes[] = {0x0, 0x4, 0xF};  // indexed by KSQ_device_state

KSQ_status decode_power_state(u32 code, u32* state) {
  for (*state = 0; *state < std::size(kPowerStateCodes); ++*state)
    if (kPowerStateCodes[*state] == code) return KSQ_ST_OK;
  return KSQ_ST_UNKNOWN_STATE;
}
}  // namespace

KSQ_status PowerManager::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return KSQ_dev_map_registers(this);
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET:
    case KSQ_DEV_IDLE:
    case KSQ_DEV_WAKE: return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kPowerManagerMethods, selector, argument, result);
  }
}

KSQ_status PowerManager::find(u32 id, PowerDevice* device) const {
  for (const PowerDevice* at = devices; at->id; ++at) {
    if (at->id != id) continue;
    *device = *at;
    return KSQ_ST_OK;
  }
  return KSQ_ST_NOT_FOUND;
}

KSQ_status PowerManager::find_register(u32 id, PowerRegister reg, u64* offset) const {
  PowerDevice device;
  if (const KSQ_status status = find(id, &device)) return status;
  *offset = device.*reg;
  return *offset == PowerDevice::kNone ? KSQ_ST_BAD_STATE : KSQ_ST_OK;
}

KSQ_status PowerManager::read_word(u32 id, PowerRegister reg, u32* word) {
  u64 offset;
  const KSQ_status status = find_register(id, reg, &offset);
  if (status == KSQ_ST_OK) *word = read<WordRegister<0>>(*this, offset).word;
  return status;
}

KSQ_status PowerManager::modify_field(u32 id, PowerRegister reg, u32 mask, u32 value) {
  u64 offset;
  if (const KSQ_status status = find_register(id, reg, &offset)) return status;
  const Registers registers(*this);
  {
    const InterruptGuard off;
    u32 before = read<WordRegister<0>>(registers, offset).word;
    if (reg == kPowerState) before &= ~decltype(PowerState::events)::in_place;
    write(registers, WordRegister<0>{(before & ~mask) | (value & mask)}, offset);
  }
  if (reg == kConfiguration)
    while (Configuration{read<WordRegister<0>>(registers, offset).word}.busy) {
    }
  return KSQ_ST_OK;
}

template <typename Condition>
KSQ_status PowerManager::wait_until(u32 id, Condition condition) {
  for (PowerState state;;) {
    if (const KSQ_status status = read_word(id, kPowerState, &state.word)) return status;
    if (condition(state)) return KSQ_ST_OK;
  }
}

KSQ_status PowerManager::set_state(u32 id, u32 state) {
  if (state > KSQ_DEVICE_ON) return KSQ_ST_INVALID;
  const u32 code = kPowerStateCodes[state];
  if (state != KSQ_DEVICE_ON)
    finish_register_accesses();  // writes to the device must not arrive after this change
  if (const KSQ_status status = set<kPowerState, 0, 3>(id, code)) return status;
  return wait_until(id, [&](PowerState now) { return now.actual == code; });
}

KSQ_status PowerManager::get_state(u32 id, u32* state) {
  u32 code;
  const KSQ_status status = get<kPowerState, 4, 7>(id, &code);
  return status ? status : decode_power_state(code, state);
}

KSQ_status PowerManager::set_secondary_state(u32 id, u32 state) {
  return state > KSQ_DEVICE_ON ? KSQ_ST_INVALID : set<kPowerState, 16, 19>(id, kPowerStateCodes[state]);
}

KSQ_status PowerManager::get_secondary_state(u32 id, u32* state) {
  u32 code;
  const KSQ_status status = get<kPowerState, 16, 19>(id, &code);
  return status ? status : decode_power_state(code, state);
}

KSQ_status PowerManager::set_power_request(u32 id, bool on) {
  if (const KSQ_status status = set<kPowerState, 10>(id, on)) return status;
  return wait_until(id, [](PowerState now) { return !now.busy; });
}

KSQ_status PowerManager::set_bit13(u32 id, u32 value) { return set<kPowerState, 13>(id, value == 1); }

template <unsigned bit>
KSQ_status PowerManager::get_event(u32 id, u32* happened, bool clear) {
  if (const KSQ_status status = get<kPowerState, bit>(id, happened)) return status;
  if (!clear || !*happened) return KSQ_ST_OK;
  constexpr u32 kEvent = 1u << bit;
  return modify_field(id, kPowerState, kEvent, kEvent);
}

KSQ_status PowerManager::reset(u32 id, u64 microseconds, bool power_on) {
  const auto set_reset = [&](bool on) {
    const KSQ_status status = set<kPowerState, 31>(id, on);
    return status ? status : wait_until(id, [&](PowerState now) { return now.reset == on; });
  };
  if (const KSQ_status status = set_reset(true)) return status;
  if (power_on) ignore(set_state(id, KSQ_DEVICE_ON));
  _ksq_delay_ticks(static_cast<s64>(microseconds));
  return set_reset(false);
}

KSQ_status _ksq_pmgr_platform_init() { return KSQ_dev_pmgr.control(KSQ_DEV_INIT, 0, nullptr); }
KSQ_status _ksq_pmgr_find_device(u32 id, PowerDevice* device) { return KSQ_dev_pmgr.find(id, device); }
KSQ_status _ksq_pmgr_set_target_state(u32 id, u32 state) { return KSQ_dev_pmgr.set_state(id, state); }
KSQ_status _ksq_pmgr_set_ps_bit28(u32 id, bool on) { return KSQ_dev_pmgr.set<kPowerState, 28>(id, on); }
KSQ_status _ksq_pmgr_reset_device(u32 id) { return KSQ_dev_pmgr.reset(id, 1, false); }
