// Base class of all sensors. Their clients are services, the host and its processes. Each client can request an
// interval, a latency and more. The sensor runs at the fastest requested rate, and is off if there are no requests.
//
// A chip's driver derives from a kind of sensor (kinds/) and overrides what its chip supports:
//
//   start          calls setDeviceInfo, set_interval_table, and the kind's setDriverDefaults
//   configureRate  configures the chip, then calls notifyStateChange; with a FIFO also setBatchPeriod and
//                  announceBatchPeriod
//   for a sample   call the kind's processSample
//
// Three checks decide who receives a sample. A report is only created if any client has requested samples at all
// (shouldEmit), and if any client is due at this time (the controller's isDue). The report is then delivered to each
// client that is due according to its own interval.
//
//   processSample -> submitReport -> stages -> sink -> the controller's deliverReport -> clients
//
// All functions run on the sensor's run loop.
#pragma once
#include <memory>

#include "hub/framework/power/state_time.h"
#include "hub/framework/services/reply.h"
#include "hub/sensors/base/attachments.h"
#include "hub/sensors/base/chip_settings.h"
#include "hub/sensors/base/controller.h"
#include "hub/sensors/base/pipeline.h"
#include "hub/sensors/base/tagged_writer.h"

class ComponentCheck;

// How samples are processed before they are delivered. `uncorrected` is only used by pressure sensors.
enum class OutputMode : u32 { uncorrected = 0, raw = 1, processed = 2 };

struct SensorRates {  // times in microseconds
  u32 requested = 0;  // 0: no client needs the sensor
  u32 report = 0;     // current time between two reports; 0: the sensor is off
  u32 sample = 0;     // time between two samples of the chip, some of which may be skipped
  u32 secondary = 0;
  u32 latency = 0;          // longest delay of samples that all clients accept
  u32 max_latency = 0;      // longest delay that all clients accept while the core sleeps
  u32 applied_latency = 0;  // the latency that the chip was configured for
  u32 batch_period = 0;     // time that one read of the FIFO covers
  u32 announced_batch_period = 0;
};

struct SensorDevice {
  u8 id = 0;
  const char *vendor = nullptr, *model = nullptr, *version = nullptr;
};

struct RegisterList {
  std::span<const u16> addresses;
  u32 width = 0;  // size of each register in bytes, at most 2
};

class FervonSensor : public HMXService {
 public:
  // With a `report_size`, the sensor has a pipeline of stages that process its reports; see submitReport().
  constexpr explicit FervonSensor(SensorController& controller, u32 report_size = 0)
      : controller(&controller), pipeline_(report_size) {}

  // A driver overrides these functions if its chip supports them. A chip without setPower is always on.
  virtual bool canChangeOperatingMode(u32) { return true; }
  virtual IoStatus setOperatingMode(u8 mode);
  virtual void clearOperatingMode();
  virtual IoStatus setPower(bool) { return IoStatus::unsupported; }
  virtual IoStatus setEnabled(bool) { return IoStatus::unsupported; }
  virtual IoStatus setActive(bool) { return IoStatus::ok; }
  virtual IoStatus configureRate(u32 /*interval*/, u32 /*latency*/, u32 /*mode*/,
                                 u32 /*secondary_interval*/) {
    return IoStatus::unsupported;
  }
  virtual u32 roundInterval(u32 interval);
  virtual u32 noiseAmplitude(u32 /*level*/) { return 0; }
  virtual IoStatus checkOperatingMode(SensorTestMode from, u32 to, Bytes configuration);
  virtual IoStatus getIntervalTable(Writer& out);
  virtual void describeClient(const SensorClient&, std::span<u8>) {}
  virtual IoStatus readRegisters(u32 address, std::span<std::byte> out) = 0;
  virtual IoStatus writeRegisters(u32 address, Bytes data) = 0;
  virtual IoStatus readChipInterval(u32& /*interval*/) { return IoStatus::unsupported; }
  virtual IoStatus readChipState(Writer&) { return IoStatus::unsupported; }
  virtual RegisterList getRegisterList() { return {}; }
  virtual void dumpComponentCheck(u32 section, TaggedWriter& out);

  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus request_property(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  void notify(const Notification& notification) override;
  void endpointPowerChanged(HMXEndpoint& endpoint, bool on) override;

  // The following functions are for drivers.
  void setDeviceInfo(u8 id, const char* vendor, const char* model, const char* version);
  void set_interval_table(ChipSettings table) { intervals_ = table; }
  // Returns the chip's setting for an interval. Must be called after set_interval_table.
  const ChipSetting& lookupInterval(u32 interval) const;
  // Must be called when the chip's state or intervals have changed. `report` and `sample` are as in SensorRates.
  void notifyStateChange(u32 report, u32 sample, HMX_sensor_state state);
  void setBatchPeriod(u32 period);       // time that one read of the FIFO covers
  void announceBatchPeriod(u32 period);  // sends the batch period to all services
  void notifySampleTime(u64 time);       // sends the time of the FIFO's last sample to the service "systick"
  void discard_until(u64 time) { discard_until_ = time; }  // ignores samples until the chip has settled
  // With a value other than 0 (property kDeliversUncalibratedSamples), samples are delivered even without calibration.
  void set_delivery_of_uncalibrated_samples(u32 flow);
  bool shouldEmit(u64 time);  // returns whether any client needs this sample

  // Reports pass the pipeline and then go to the sink, a function that the driver sets.
  using ReportSink = void (*)(void* context, const SensorReport& report);
  void initPipeline(u32 report_size);  // for a sensor that was constructed without a report size
  void setReportSink(ReportSink sink, void* context);
  void submitReport(const SensorReport& report);
  bool has_pipeline_stages() const { return pipeline_.has_pipeline_stages(); }
  // Lets the stages of the pipeline process the events that they have stored.
  void process_stored_events() { run_pipeline({}); }

  // `followers` are notified when the sensor is ready, `raw_followers` with each frame of the chip. These lists are
  // empty in all images.
  AttachmentList<SensorObserver> followers, raw_followers;
  AttachmentList<PipelineConsumer> stages;
  void keepAttachmentsOf(const void* owner);
  void notifyRawFrame(u64 time, s32 x, s32 y, s32 z, bool is_valid) const {
    raw_followers.for_each([&](SensorObserver& each) { each.on_raw_frame(time, x, y, z, is_valid); });
  }

  // Recalculates and applies the chip's configuration. If a client is given, first sets its interval.
  IoStatus updateReportState(u32 interval = 0, Client client = nullptr);
  // Recalculates the latency. If it has changed and the chip is running, configures the chip.
  IoStatus apply_latency();
  // Suspends or resumes the sensor. During the suspension, requests of the host are refused, and requests of services
  // are stored until the sensor resumes.
  IoStatus suspend(bool on);

  bool is_running() const { return is_running_; }
  u32 requested_mode() const { return mode_request_; }
  u8 operating_mode() const { return operating_mode_; }
  HMX_sensor_state state() const { return state_; }
  bool is_suspended() const { return is_suspended_; }
  // Returns whether diagnostic data was requested for each sample. Only some drivers can provide it.
  bool sends_diagnostics() const { return setting88_; }
  u32 sample_counter() const { return samples_; }

  SensorController* controller;  // an ADC uses the controller of the channel that it measures
  ComponentCheck* component_check = nullptr;
  SensorRates rates;
  OutputMode output_mode = OutputMode::processed;
  u64 last_sample_time = 0;

 protected:
  ~FervonSensor() = default;

  IoStatus initReporting(const char* name);  // also sets `component_check`, if a check has this name
  IoStatus replyRegisterDump(Writer& out);
  // Asks the chip's driver for a number and writes it to `out`. Fails if the chip does not support the request.
  template <typename Kind>
  IoStatus reply_number(Writer& out, IoStatus (Kind::*getter)(u32&)) {
    u32 value = 0;
    const IoStatus status = (static_cast<Kind*>(this)->*getter)(value);
    return status == IoStatus::ok ? HMX_reply_u32(out, value) : status;
  }
  void set_warm_up_time(u32 duration) {
    warm_up_ = duration;
    starts_after_ = 0;
  }
  bool is_host(Client client) const { return client && client == endpoint; }
  // Returns the end of the warm-up time after the last start. All samples since then have later times.
  u64 start_time() const { return starts_after_; }

  SensorDevice device_;

 private:
  struct Streams {
    bool sensor, host;
  };

  struct DeferredRequest : Link<DeferredRequest> {
    DeferredRequest(u32 key, Bytes from, Client client)
        : key(key), client(client), size(from.size()), data(new std::byte[size]) {
      std::ranges::copy(from, data.get());
    }
    const u32 key;
    const Client client;
    const u64 size;
    const std::unique_ptr<std::byte[]> data;
  };

  void apply_deferred_requests();
  void run_pipeline(Bytes report);
  static void pass_event_to_sink(void* sensor, const PipelineEvent& event);
  IoStatus run();
  IoStatus stop();
  IoStatus configure();
  IoStatus apply_sample_rates();
  IoStatus retry_configuration_if_failed(IoStatus status);
  void retry_configuration();
  IoStatus power_up();
  IoStatus power_down();
  IoStatus switch_off();
  void deactivate();
  IoStatus pause();
  IoStatus resume();
  Streams streams() const { return {rates.report != 0, host_interval_ != 0}; }
  void on_streams_stopped(Streams before, Streams after);
  void on_streams_started(Streams before, Streams after);
  void update_watermark();

  IoStatus set_latency(u32 latency, Client client);
  bool update_latency();  // returns false if the latency has not changed
  IoStatus request_chip_sample_interval(u32 interval, Client client);
  IoStatus set_controller_flag(SensorController::Flag flag, bool on);
  IoStatus update_mode();
  u32 required_mode() { return mode_override_ ? mode_override_ : controller->modeRequest(); }

  IoStatus set_test_mode(Bytes data);
  IoStatus begin_test_mode(SensorTestMode mode, Bytes data);
  IoStatus end_test_mode(SensorTestMode mode);
  Client test_client() const { return &samples_; }
  static void logNotification(void* sensor, const HMX_report& report);

  IoStatus write_sample_rates(Writer& out) const;
  IoStatus write_component_check_text(u32 section, Writer& out);
  IoStatus write_client_list(Bytes request, Writer& out);
  SensorClientInfo describe_client(const SensorClient& client);

  ChipSettings intervals_;
  u32 warm_up_ = 0;
  u64 starts_after_ = 0, discard_until_ = 0;
  u32 uncalibrated_delivery_ = 0;
  bool is_running_ = false, is_suspended_ = false;
  u8 setting88_ = 0, operating_mode_ = 0, lockup_status_ = 0xFF;
  u32 samples_ = 0;
  u32 mode_request_ = 0, mode_override_ = 0;
  HMX_sensor_state state_ = kSingleSamples;
  u32 host_interval_ = 0, host_watermark_ = 0;
  PipelineManager pipeline_;
  ReportSink sink_ = nullptr;
  void* sink_context_ = nullptr;
  HMXStateTime power_log_;
  TimerRunLoopEventSource retry_{};
  u64 pause_ = 0;            // pause before the next attempt to configure the chip; 0: it is configured
  bool will_retry_ = false;  // whether `retry_` is set
  List<DeferredRequest, DeferredRequest> deferred_requests_;  // arrived while the sensor was suspended
};
