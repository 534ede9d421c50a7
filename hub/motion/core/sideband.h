// Sends the wearer's motion state to the cellular baseband, and a second signal that only the host can set. The
// baseband selects which of the two it uses, and the host can override both. Runs on the motion run loop.
#pragma once
#include "hub/framework/services/reports.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/sideband_packet.h"
#include "hub/motion/core/topics.h"

class QVRHMXService;

struct BasebandSpeed {  // the speed that the baseband itself has measured
  u8 code;
  u32 speed;
};

class Sideband {
 public:
  constexpr explicit Sideband(QVRHMXService& service) : service_(service) {}

  void start(RunLoop& motion);
  void send_hello();  // sends the first message; must not be called before the baseband can receive it
  void configure(
      u16 wanted);  // `wanted`: signals that the baseband requests, as flags of the enum RequestedSignal
  void override_inputs(const BasebandSignalOverride& command);

  enum State : u8 { still = 0, unknown = 1, on_foot = 2, in_vehicle = 3, low_activity = 4 };
  static State state_of(const TimedMotionState& record);

 private:
  enum RequestedSignal : u16 { kMotion = 1, kSignalSetByHost = 2, kDeviceMotion = 4 };
  static constexpr u8 kNoSignal = 5;

  static void on_baseband_speed_report(void* self, const HMX_report& report);
  void on_motion_state(const TimedMotionState& record);
  void setMotionGpio(u8 state);
  void setSecondSignal(u8 value);
  void sendSideband(SidebandPacket::Code code, u8 value = 0);
  void end_overrides(u8 value);

  QVRHMXService& service_;
  ServiceRecord* pelmo_ = nullptr;
  Subscription<TimedMotionState> state_{topics::recordGroup};
  ProducerKeepAlive device_motion_{channels::device_motion};
  u16 requested_signals_ = 0, overridden_ = 0;  // flags of the enum RequestedSignal
  u8 computed_ = unknown, override_state_ = unknown, state_now_ = unknown;
  u8 override_signal_ = kNoSignal, signal_now_ = kNoSignal;
};
