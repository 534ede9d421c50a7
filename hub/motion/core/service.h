// Service "qvra", through which the host controls the motion algorithms. The host's commands wait in a queue for the
// motion run loop, which passes them to the service and then to every module (modules.h). The modules' results are sent
// as reports of this service. The service also writes samples to the accelerometer channel while the channel has
// subscribers.
#pragma once
#include "common/bytes.h"
#include "hub/motion/core/host_reports.h"
#include "hub/motion/core/sensor.h"
#include "hub/motion/core/sideband.h"
#include "kernel/threads/queue.h"

enum class WakeReason : u8 {
  alarm = 1,
  sedentary_alarm = 4,
  climb = 6,
  ski = 7,
  fall = 8,
  session = 9,
  recording = 10,
  impact = 11,
};

enum MotionServiceProperty : u32 {
  kChargerConnected = 212,
  kCharging = 213,
  kBatteryChargePath = 214,
  kBasebandFirmwareLoading = 215,
  kSpeakerPlaying = 216,
};

class QVRHMXService final : public HMXService {
 public:
  constexpr explicit QVRHMXService(std::span<WakeReason> wake_reasons) : wake_reasons_(wake_reasons) {}

  // Sends a report, which is a packed record that begins with its code. May be called from any thread.
  template <typename Report>
  void publish(const Report& report, u32 flags = kKeepForHost, u64 time = HMX_get_time()) {
    static_assert(alignof(Report) == 1);
    HMX_service_publish_data(record, flags, time, bytes_of(report));
  }
  void wake(WakeReason reason);  // wakes the host unless it is awake
  bool is_host_awake() const { return host_ == HostState::awake; }

  void systemReady(RunLoop& main) override;
  void announce() override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus getReportDescriptor(Writer& out) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  IoStatus writeData(u32 selector, Bytes data, Client client, const WriteReply* reply) override;
  void endpointPowerChanged(HMXEndpoint&, bool on) override;
  void handleNotification(const Notification& notification) override;

  bool is_log_enabled() const { return log_level_ != kLogLevelOff; }

 private:
  enum class HostState : u32 { asleep, waking, awake };
  static constexpr s8 kLogLevelOff = -1;

  static void on_acceleration_report(void* self, const HMX_report& report);
  void update_accelerometer_request();
  void handle_queued_commands();
  void handle_command(const MotionCommand& command);
  void configure(const Configuration& wanted);
  void requestWake(const WakeReason& reason);
  void drain_log();

  RunLoop* motion_ = nullptr;
  _ksq_queue commands_{};
  RunLoopEventSource has_commands_{}, has_log_{};
  bool is_ready_ = false;
  s8 log_level_ = kLogLevelOff;
  HostState host_ = HostState::awake;
  u32 charger_is_connected_ = 0, is_charging_ = 0;

  HostReports reports_{*this};
  Sideband sideband_{*this};
  QVRHMXServiceInterface accelerometer_;
  ServiceRecord* gyroscope_ = nullptr;
  QVREventGroupWatcher accelerometer_watcher_{channels::accelerometer};
  QVREventChannel<WakeReason> wake_reasons_;
  ChannelReader<WakeReason> wakes_{wake_reasons_};
};
