#include "kernel/drivers/scm/serial_interface.h"

#include "kernel/devices/method_run.h"

KSQ_METHODS kSerialInterfaceMethods[1] = {method<_ksq_scm_encode_config>};

namespace {
using Reset = WordRegister<0x00>;
using TimeLimit = WordRegister<0x3C>;  // in ticks
constexpr u32 kReset = 12;

union Control {
  u32 word = 0;
  Bit32<1> option_b;
  Bit32<2> option_a;
  Field32<3, 4> always;
  Bit32<6> mode_2;
  Field32<5, 12> mode_1;
  Bit32<13> no_option_c;
  Bit32<14> first_clock;
  Field32<15, 16> width;  // 8, 16 or 32 bits
  Field32<17, 20> frame;
  Bit32<19> option_d;
};

bool set_frame_mode(Control& control, const scm_serial_request& request) {
  constexpr u32 kPlain = 2, kMode1 = 0xFD;
  switch (request.frame_mode) {
    case SCM_FRAME_PLAIN: control.frame = kPlain; return true;
    case SCM_FRAME_SUB_MODE:
      if (request.sub_mode != 1 && request.sub_mode != 4 && request.sub_mode != 8) return false;
      control.frame = request.sub_mode;
      control.mode_1 = kMode1;
      return true;
    case SCM_FRAME_PLAIN_WITH_MODE_2:
      control.frame = kPlain;
      control.mode_2 = 1;
      return true;
    default: return false;
  }
}

bool set_word_width(Control& control, u32 width) {
  if (width != 8 && width != 16 && width != 32) return false;
  control.width = width / 16;
  return true;
}

KSQ_status encode(const SerialInterfaceSettings& device, const scm_serial_request& request,
                  scm_serial_block& block) {
  const auto ticks = [&](u32 delay) { return static_cast<u32>(u64{device.clocks[1]} * delay / 1'000'000); };
  block = {0, device.single_word ? 1u : 3u};
  Control control;
  const auto refuse = [&] {
    block[0] = control.word;
    return KSQ_ST_INVALID;
  };
  if (!set_frame_mode(control, request) || !set_word_width(control, request.word_width)) return refuse();
  control.no_option_c = !request.option_c;
  control.option_d = control.option_d | (request.option_d != 0);
  if (request.clock_source > 1) return refuse();
  control.first_clock = request.clock_source == 0;
  if (request.frequency) block[2] = device.clocks[request.clock_source] / request.frequency;
  if (request.option_a > 1 || request.option_b > 1) return refuse();
  control.option_a = request.option_a;
  control.option_b = request.option_b;
  block[4] = ticks(request.first_delay);
  block[7] = ticks(request.second_delay);
  control.always = 3;
  block[0] = control.word | request.control_bits;
  return KSQ_ST_OK;
}

void set_transfer_time_limit(const SerialInterface& device) {
  write(device, TimeLimit{static_cast<u32>(u64{device.clocks[1]} * device.time_limit / 1'000'000)});
}

KSQ_status start(SerialInterface& device) {
  if (const KSQ_status status = KSQ_dev_map_registers(&device)) return status;
  KSQ_lock_init(&device.lock);
  set_transfer_time_limit(device);
  return KSQ_ST_OK;
}

void reset(SerialInterface& device) {
  const LockGuard guard(device.lock);
  write(device, Reset{kReset});
}
}  // namespace

KSQ_status _ksq_scm_encode_config(SerialInterface* device, u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start(*device);
    case KSQ_DEV_STOP:
    case KSQ_DEV_IDLE: return KSQ_ST_OK;
    case KSQ_DEV_RESET: reset(*device); return KSQ_ST_OK;
    case KSQ_DEV_WAKE: set_transfer_time_limit(*device); return KSQ_ST_OK;
    case KSQ_SCM_ENCODE:
      return encode(*device, *reinterpret_cast<const scm_serial_request*>(argument),
                    *static_cast<scm_serial_block*>(result));
    default: return _ksq_dev_common_control(kSerialInterfaceMethods, selector, argument, result);
  }
}
