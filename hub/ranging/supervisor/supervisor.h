// Service "rhune-supervisor": executes the host's requests for ranging with the radio. There is a job for each request.
// The scheduler manages the radio's sessions for the jobs, and the handle (RhuneServiceHandle) queues commands for the
// radio's service "rhune".
//
//   host -> commands -> jobs -> scheduler -> handle -> "rhune" -> radio
//   host <- reports  <- jobs <-  supervisor <- handle <- "rhune" <- radio
#pragma once
#include "hub/ranging/clocks/ranging_clocks.h"
#include "hub/ranging/jobs/job.h"

class VelkoBEVRhuneSupervisor final : public HMXService, public RhuneSupervisorDelegate {
 public:
  IoStatus init(RunLoop& run_loop) override;
  IoStatus start(RunLoop& run_loop) override;
  void systemReady(RunLoop& run_loop) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus getReportDescriptor(Writer& out) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& reply) override;
  IoStatus writeData(u32 flags, Bytes data, Client client, const WriteReply* reply) override;
  void handleMessage(HMX_command& command) override;
  void endpointNotificationCallback(HMXEndpoint& endpoint, EndpointEvent event,
                                    HostPowerState power) override;

  void handleRhunePacket(RadioPacketClass what, Bytes body) override;
  void onRhuneStateUpdate(u32 state) override;
  void onRhuneDidOpenUserClient() override;
  void onRhuneDidCloseUserClient() override;
  void onCommandQueueDrained() override;
  void on_command_queue_space() override;
  void on_command_dropped(u32 id, u16 session, CommandFailure failure) override;

  void onJobCreated() override;
  void onJobDestroyed() override;
  bool isRhuneCoexAllowed() const override { return settings_.coexistence_allowed == 1; }
  BasebandCoexState& getCoexObject() override { return coexistence_; }
  void publishReport(u64 time, const RhuneHostReport& report, bool is_urgent) override;
  void reportError(const RhuneErrorRecord& error) override;
  bool b_to_a_time(RangingClock from, RangingClock to, u64 time, u64& result) override {
    return clocks_.b_to_a_time(from, to, time, result);
  }
  u64 to_hub_time(u64 radio_ticks) override;
  bool isLogVerbose() override { return settings_.log_verbose; }
  bool is_host_awake() const override;
  RhuneAdvertisers& advertisers() override { return advertisers_; }

 private:
  // The following functions are defined in host_commands.cpp.
  IoStatus request(const ServiceRequest& request, Writer& reply);
  IoStatus trigger(const RangingTrigger& trigger, Writer& reply);
  IoStatus stop(u16 ticket, Writer& reply);
  IoStatus cancel(u16 ticket, Writer& reply);
  IoStatus update_session(const SessionData& data);
  IoStatus update_subrate(const SubrateRequest& wanted);
  IoStatus send_hello();
  IoStatus get_key(Bytes data);
  IoStatus set_key(Bytes data);
  IoStatus delete_keys(Bytes data);
  IoStatus enable_low_power_emission(Bytes data);
  IoStatus report_session(Bytes data);
  void report_ranging_activity();
  IoStatus convert_time(Bytes data);
  IoStatus emulate_packet(const EmulatedRadioPacket& packet);
  void _resetJobs(bool is_host_asleep);
  void _apGoodbye();

  // The following functions are defined in radio_packets.cpp.
  void handle_response(const RhunePacketRecord& record);
  void report_response_error(const RhunePacketRecord& record, RangingErrorDetail detail, s64 argument = 0);
  void handle_session_change_response(const RhunePacketRecord& record);
  void handle_start_or_stop_response(const RhunePacketRecord& record);
  IoStatus handle_session_response(RhuneSchedulerTask& task, const RhunePacketRecord& record);
  IoStatus handle_key_response(const RhunePacketRecord& record);
  IoStatus handle_event(const RhunePacketRecord& record, u64 size);
  IoStatus handle_session_event(u32 id, const RhunePacketRecord& record, u64 size);
  IoStatus handle_measurement(BEVRhuneJob& job, u32 id, const RhunePacketRecord& record);
  IoStatus handle_session_update(const RhunePacketRecord& record);
  IoStatus handle_completion(const RhunePacketRecord& record);
  IoStatus handle_ranging_block(const RhunePacketRecord& record, u64 size);
  BEVRhuneJob* find_job(u16 session);
  BEVRhuneJob* find_job_of_ranging_block(const RhunePacketRecord& record);
  void finish_shared_session_update();
  void publish(HostReportKind kind, const auto&... parts) {
    publishReport(HMX_get_time(), RhuneHostReport::of(kind, parts...), false);
  }

  // The following functions are defined in bluetooth.cpp.
  IoStatus handle_bluetooth_packet(Bytes packet);
  IoStatus handleSPMIMessage(Bytes message);
  void handle_advertisement(bool is_received, Bytes payload);
  void dispatch_advertisement(const RhuneAdvertisementEvent& event);

  void _requestTimeSyncActivation();
  void _cancelTimeSyncActivation();
  void _onBluetoothTimeSyncPair(const RangingClocks::RadioBluetoothTimePair& pair);
  void processPendingTimeSyncWork();
  void report_converted_time();
  void report_missed_events();  // must be called when the host has woken up
  void _configureFWSleep(bool is_allowed);
  void send_sleep_setting();
  void report_radio_reset();
  IoStatus get_message_route(Writer& out);
  IoStatus set_message_route(bool is_to_hub);
  IoStatus set_mac_address(u64 address);

  RhuneServiceHandle radio_{*this};
  RhuneScheduler scheduler_{radio_, *this};
  RangingClocks clocks_;
  RhuneAdvertisers advertisers_;
  BasebandCoexState coexistence_;
  TimerRunLoopEventSource coexistence_retry_timer_{}, sleep_retry_timer_{};
  ServiceRecord* baseband_ = nullptr;
  HMXEndpoint* bluetooth_ = nullptr;

  struct Settings {
    u16 spmi = 0;
    u64 mac_address = 0;
    u8 allow_sleep = 0, calibration_pushed = 0, queue_clear_allowed = 1, otp_workaround = 0,
       sleep_between = 0;
    u16 log_verbose = 0;
    u32 coexistence_allowed = 0;
  } settings_;

  u32 sleep_blockers_ = 0, time_sync_users_ = 0;
  bool is_radio_up_ = false;
  // The command that allows or forbids the radio to sleep still has to be sent.
  bool must_send_sleep_ = false;
  // The host must be notified as soon as times can be converted between the clocks of the radio and the hub.
  bool must_report_readiness_ = false;
  std::optional<ConvertTimeCommandPacket> waiting_conversion_;  // requested before times could be converted
  // The host must be notified, as soon as it is awake, that the reset is complete.
  bool must_report_reset_ = false;
  std::optional<TimeConversionResult> converted_time_;  // must be reported as soon as the host is awake
};
