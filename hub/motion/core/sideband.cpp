#include "hub/motion/core/sideband.h"

#include <algorithm>

#include "hub/motion/core/log.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/core/service.h"

namespace {
struct ActivityToSidebandState {
  u32 activity;
  Sideband::State state;
};
constexpr ActivityToSidebandState kActivityToSidebandStates[] = {
    {16, Sideband::on_foot},
    {32, Sideband::on_foot},
    {64, Sideband::on_foot},
    {1, Sideband::still},
    {2, Sideband::still},
    {12, Sideband::low_activity},
    {0x100, Sideband::in_vehicle},
    {0x200, Sideband::in_vehicle},
    {0x1000, Sideband::in_vehicle},
    {0x2000, Sideband::in_vehicle},
    {0x3000, Sideband::in_vehicle},
    {0x4000, Sideband::in_vehicle},
    {0x61000, Sideband::in_vehicle},
    {0x71000, Sideband::in_vehicle},
    {0x81000, Sideband::in_vehicle},
    {0x90040, Sideband::on_foot},
    {0xA0040, Sideband::on_foot},
    {0xB0010, Sideband::on_foot},
    {0xC0010, Sideband::on_foot},
    {0xD000C, Sideband::low_activity},
    {0xE000C, Sideband::low_activity},
    {0x100000, Sideband::low_activity},
};
}  // namespace

Sideband::State Sideband::state_of(const TimedMotionState& record) {
  if (!record.state.valid) return unknown;
  const auto found = std::ranges::find(kActivityToSidebandStates, record.state.activityCode,
                                       &ActivityToSidebandState::activity);
  return found == std::end(kActivityToSidebandStates) ? unknown : found->state;
}

void Sideband::start(RunLoop& motion) {
  pelmo_ = HMX_service_find_by_name("mms");
  if (!pelmo_) QVR_LOG("Cannot find pelmo.");
  if (ServiceRecord* const baseband = HMX_service_find_by_name("baseband")) {
    const IoStatus status =
        HMX_service_register_data_callback(baseband, on_baseband_speed_report, this, this);
    if (status != IoStatus::ok) QVR_LOG("Baseband service registration failed: 0x%08x", status);
  }
  state_.attach<&Sideband::on_motion_state>(this, motion);
  state_.signal();
  device_motion_.attach();
}

void Sideband::send_hello() {
  sendSideband(SidebandPacket::kHello);
  setMotionGpio(unknown);
}

// Publishes the speed that the baseband has measured. Called on the baseband's run loop.
void Sideband::on_baseband_speed_report(void* self, const HMX_report& report) {
  constexpr u8 kSpeed = 'A';
  Reader reader(report.payload);
  const u8 code = reader.read<u8>();
  const u32 speed = reader.read<u32>();
  if (reader.failed() || reader.remaining() || code != kSpeed) {
    QVR_LOG("Invalid speed packet!");
    return;
  }
  topics::baseband_speed.post({code, speed});
  static_cast<Sideband*>(self)->service_.publish(BasebandSpeedReport{.speed = speed});
}

void Sideband::on_motion_state(const TimedMotionState& record) {
  computed_ = state_of(record);
  if (!(overridden_ & kMotion) && computed_ != state_now_) setMotionGpio(computed_);
}

void Sideband::configure(u16 wanted) {
  requested_signals_ = wanted;
  setMotionGpio(overridden_ & kMotion ? override_state_ : computed_);
  setSecondSignal(overridden_ & kSignalSetByHost ? override_signal_ : kNoSignal);
  device_motion_.setEnabled(wanted & kDeviceMotion);
}

void Sideband::override_inputs(const BasebandSignalOverride& command) {
  constexpr u8 kLastState = 4, kLastSignal = 7, kDeviceMotionSwitch = 8;
  const u8 value = command.value;
  QVR_LOG("[Sideband],OverrideGpio,enabled,%d,value,%02x", command.is_on, value);
  if (value == kDeviceMotionSwitch) {
    device_motion_.setEnabled(command.is_on);
  } else if (!command.is_on) {
    end_overrides(value);
  } else if (value <= kLastState) {
    override_state_ = value;
    overridden_ |= kMotion;
    if (state_now_ != value) setMotionGpio(value);
  } else if (value <= kLastSignal) {
    override_signal_ = value;
    overridden_ |= kSignalSetByHost;
    if (signal_now_ != value) setSecondSignal(value);
  } else {
    QVR_LOG("[Sideband], setting unsupported override %u", value);
  }
}

// Ends the overrides of both the motion state and the second signal, although `value` belongs to only one of them (see
// BasebandSignalOverride).
void Sideband::end_overrides(u8 value) {
  constexpr u8 kLastState = 4, kLastSignal = 7;
  overridden_ = 0;
  if (value <= kLastState && state_now_ != computed_) setMotionGpio(computed_);
  if (value <= kLastSignal) setSecondSignal(kNoSignal);
  override_state_ = unknown;
  override_signal_ = kNoSignal;
}

void Sideband::setMotionGpio(u8 state) {
  if (!((requested_signals_ | overridden_) & kMotion)) return;
  sendSideband(SidebandPacket::kMotionState, state);
  state_now_ = state;
}

void Sideband::setSecondSignal(u8 value) {
  if (!((requested_signals_ | overridden_) & kSignalSetByHost)) return;
  constexpr u8 kSignals[] = {129, 1};  // codes that are sent for the values 6 and 7
  sendSideband(SidebandPacket::kSignalSetByHost, value == 6 || value == 7 ? kSignals[value - 6] : 0);
  signal_now_ = value;
}

void Sideband::sendSideband(SidebandPacket::Code code, u8 value) {
  constexpr u32 kForBaseband = 4, kNotOffered = 0xE000'02C7;
  const bool is_state = code == SidebandPacket::kMotionState;
  if (is_state) QVR_LOG("[Sideband],sending motion state to bb, %d", value);
  const u8 size = code == SidebandPacket::kHello ? offsetof(SidebandPacket, value) : sizeof(SidebandPacket);
  const SidebandPacket packet{.size = size, .time = HMX_get_time(), .code = code, .value = value};
  HMX_service_publish(service_.record, kInternalBasebandMessage, kForBaseband, packet.time,
                      bytes_of(packet).first(size));
  if (!is_state) return;
  if (pelmo_) {
    const std::array<u8, 5> state{value};
    ignore(HMX_service_write_data(pelmo_, 0, bytes_of(state), &service_));
  }
  QVR_LOG("[Sideband],setBasebandGpioMotion,context,0x%x,result,0x%08x",
          value == low_activity ? u8{unknown} : value, kNotOffered);
}
