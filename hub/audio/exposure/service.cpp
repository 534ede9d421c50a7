// Service "bev-envsense": reports the ambient loudness to the host. It has its own run loop and gets the samples from
// the audio run loop through a SampleQueue.
#include "hub/audio/service.h"

#include "common/bytes.h"
#include "hub/audio/exposure/banner.h"
#include "hub/audio/exposure/engine.h"
#include "hub/audio/exposure/microphone_facts.h"
#include "hub/audio/exposure/sample_queue.h"
#include "hub/audio/failure.h"
#include "hub/audio/microphone/listener.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/services/table.h"

namespace {
constinit ListenerNode samples;

constexpr char kServiceLogName[] = "EnvSenseController";

constexpr char kWordSizeErrorText[] = "!(*propertySize < sizeof(uint32_t))",
               kFloatSizeErrorText[] = "!(*propertySize < sizeof(float))";
template <typename Value>
IoStatus reply_value(Writer& out, const Value& value, const char* condition = kWordSizeErrorText,
                     const char* function = __builtin_FUNCTION(), int line = __builtin_LINE()) {
  return log_driver_failure(FailureKind::condition, condition,
                            out.write(value) ? IoStatus::ok : IoStatus::bad_argument, function, line);
}

class SoundExposure final : public HMXService, AudioListener, ExposureEngine::Delegate {
 public:
  IoStatus init(RunLoop&) override {
    run_loop = &run_loop_;
    run_loop_.init("envsense", nullptr, SampleQueue::getStackSize(), SampleQueue::getPriority());
    engine_.Initialize(run_loop_);
    queue_.setHandler<&SoundExposure::process>(this, run_loop_);
    samples.listener = this;
    state_ = State::starting;
    return IoStatus::ok;
  }

  void systemReady(RunLoop&) override {
    run_loop_.run([this] { handle_system_ready(); });
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    const ExposureMeasurement& measurement = engine_.measurement;
    switch (key) {
      case kServiceKind: return reply_value(out, u32{'sens'});
      case kExposureState: return reply_value(out, state_);
      case kBytesPerFrame: return reply_value(out, format_.frame_size());
      case kChannelCount: return reply_value(out, format_.channels);
      case kSamplesPerSecond: return reply_value(out, format_.rate);
      case kProcessedPacketCount: return reply_value(out, processed_packets_);
      case kProcessedBytes: return reply_value(out, processed_bytes_);
      case kThreadPriority: return reply_value(out, SampleQueue::getPriority());
      case kThreadStackSize: return reply_value(out, SampleQueue::getStackSize());
      case kPendingPacketCount: return reply_value(out, queue_.getPendingCount());
      case kPendingBytes: return reply_value(out, queue_.pending_bytes());
      case kSentNewLevelReportCount:
      case kSentTooLoudReportCount:
      case kSentLevelBatchReportCount: return reply_value(out, sent_events_[key - kSentNewLevelReportCount]);
      case kUnreadLevelCount: return reply_value(out, measurement.unread_level_count());
      case kLevelRecordSize: return reply_value(out, u32{sizeof(SoundLevel)});
      case kExposureConfiguration:
        return reply_value(out, measurement.configuration(),
                           "*propertySize >= sizeof(EnvSenseMeasurementConfig)");
      case kLevels: return read_levels(out);
      case kLastLevel: return reply_value(out, measurement.last_level, kFloatSizeErrorText);
      case kLostLevelCount: return reply_value(out, measurement.lost);
      case kLevelsPerRead: return reply_value(out, measurement.levels_per_read);
      case kMeasuredSampleCount: return reply_value(out, measurement.last_count);
      case kMicrophoneStartupDuration:
        return reply_value(out, microphone_.delay(), "!(*propertySize < sizeof(EnvSenseDosimSettleTime))");
      case kCalibration: return reply_value(out, correction_, kFloatSizeErrorText);
      case kMissedPeriodCount: return reply_value(out, measurement.missed);
      case kDisturbedPeriodCount: return reply_value(out, measurement.disturbed);
      case kSimulatedLevel: return reply_value(out, u32{0});
    }
    ignore(
        log_driver_failure(FailureKind::condition, "!(property >= kPropertyCount)", IoStatus::unsupported));
    return HMXService::getProperty(key, out, client);
  }

  IoStatus setProperty(u32 key, Bytes data, Client) override {
    Reader reader(data);
    ExposureMeasurement& measurement = engine_.measurement;
    switch (key) {
      case kExposureConfiguration: {
        const auto wanted = reader.read<ExposureConfiguration>();
        if (reader.failed())
          return reject_property_size("!(inPropertyDataSize < sizeof(EnvSenseMeasurementConfig))");
        return log_driver_failure(FailureKind::call,
                                  "_configure(reinterpret_cast<const uint8_t *>(inPropertyData), "
                                  "sizeof(EnvSenseMeasurementConfig), nullptr, &outSize)",
                                  configure(wanted));
      }
      case kLevelsPerRead:
      case kMissedPeriodCount:
      case kDisturbedPeriodCount:
      case kSimulatedLevel: break;
      default: return log_driver_failure(IoStatus::not_writable);
    }
    const u32 value = reader.read<u32>();
    if (reader.failed()) return reject_property_size("!(inPropertyDataSize < sizeof(uint32_t))");
    if (key == kLevelsPerRead) measurement.levels_per_read = value;
    if (key == kMissedPeriodCount) measurement.missed = 0;
    if (key == kDisturbedPeriodCount) measurement.disturbed = 0;
    if (key == kSimulatedLevel) measurement.OverrideSPL(value, static_cast<float>(value));
    return IoStatus::ok;
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    switch (code) {
      case kExposureEcho:
        return data.empty() ? IoStatus::ok
                            : reply(out, data, "_ping(inBuffer, inBufferSize, outBuffer, outBufferSize)");
      case kGetVersionText:
        return reply(out, std::as_bytes(std::span(exposure_banner.data(), exposure_banner.size() + 1)),
                     "_hello(inBuffer, inBufferSize, outBuffer, outBufferSize)");
      case kStartMeasuring:
        return log_driver_failure(
            FailureKind::call, "_start(inBuffer, inBufferSize, outBuffer, outBufferSize)", start_measuring());
      case kStopMeasuring:
        return log_driver_failure(
            FailureKind::call, "_reset(inBuffer, inBufferSize, outBuffer, outBufferSize)", stop_measuring());
      case kNoExposureCommand: return IoStatus::ok;
      default:
        ignore(log_driver_failure(IoStatus::unsupported));
        return HMXService::processCommand(code, data, out);
    }
  }

 private:
  enum class State : u32 {
    created = 'null',
    starting = 'init',
    ready = 'redy',
    configured = 'cnfg',
    running = 'runn'
  };

  static IoStatus reject_property_size(const char* condition) {
    return log_driver_failure(FailureKind::condition, condition, IoStatus::bad_argument, "setProperty");
  }
  static IoStatus reply(Writer& out, Bytes data, const char* call) {
    if (!out.remaining())
      return log_driver_failure(FailureKind::call, call, IoStatus::bad_argument, "processCommand");
    out.write_as_much_as_fits(data.data(), data.size());
    return IoStatus::ok;
  }

  void handle_system_ready() {
    state_ = State::ready;
    if (read_microphone_info(format_, microphone_) != IoStatus::ok)
      return HMX_log(kLogAudioError, "%s::%s EnvSense not ready!! <%s>", kServiceLogName, "systemReady",
                     exposure_banner.data());
    ignore(engine_.RegisterEnvSenseInfoPriv(*this, microphone_));
    HMX_log(kLogDebug, "EnvSense ready!! <%s>", exposure_banner.data());
  }

  // Returns and logs why the current state does not allow the operation.
  IoStatus refuse(const char* operation) const {
    if (state_ == State::running) {
      HMX_log(kLogAudioError, "%s::%s busy", kServiceLogName, operation);
      return IoStatus::busy;
    }
    if (state_ == State::ready) {
      HMX_log(kLogAudioError, "%s::%s - not configured", kServiceLogName, operation);
      return IoStatus::not_ready;
    }
    HMX_log(kLogAudioError, "%s::%s - offline, current state: %s", kServiceLogName, operation,
            FourCharacterText(static_cast<u32>(state_)).text);
    return IoStatus::offline;
  }

  IoStatus configure(const ExposureConfiguration& wanted) {
    if (state_ != State::ready && state_ != State::configured) return refuse("_configure");
    IoStatus status = log_driver_failure(FailureKind::call, "_getEnvSenseIOCfg(ioCfg)",
                                         read_microphone_info(format_, microphone_));
    if (status != IoStatus::ok) return status;
    status = log_driver_failure(FailureKind::call,
                                "VelkoBEVEnvSenseEngine::Get().ConfigureDosimetry(*cfgPtr, ioCfg, "
                                "mProperties[kPropertySamplesPerSec])",
                                engine_.ConfigureDosimetry(wanted, microphone_));
    if (status != IoStatus::ok) return status;
    state_ = State::configured;
    correction_ = microphone_.level_correction();
    return status;
  }

  IoStatus start_measuring() {
    if (state_ == State::running) return IoStatus::ok;
    if (state_ != State::configured) return refuse("_start");
    state_ = State::running;
    return engine_.StartDosimetry();
  }

  IoStatus stop_measuring() {
    if (state_ == State::created || state_ == State::starting) return refuse("_reset");
    processed_packets_ = processed_bytes_ = 0;
    if (state_ == State::ready) return IoStatus::ok;
    state_ = State::configured;
    return log_driver_failure(FailureKind::call, "VelkoBEVEnvSenseEngine::Get().ResetDosimetry()",
                              engine_.ResetDosimetry());
  }

  // Switches the microphone on or off. After switching it off, processes the samples that have already arrived.
  IoStatus enable_input(bool on) override {
    const IoStatus status =
        request_audio_state('dos0', on ? AudioState::running : AudioState::idle, power_requests_++);
    if (!on) process();
    return status;
  }

  IoStatus control(u32 type, Bytes message) override {
    constexpr u32 kPause = 0;
    if (type != kPause) return IoStatus::bad_argument;
    if (message.empty())
      return log_driver_failure(FailureKind::condition,
                                "!(payloadSizeBytes < sizeof(ControlCallbackConfig::ServicePauseMsg))",
                                IoStatus::bad_argument, "_serviceControlCallback");
    run_loop->run([this, on = message[0] != std::byte{0}] { engine_.CtrlCmdPauseIO(on); });
    return IoStatus::ok;
  }

  void on_samples(const AudioFrames& frames, bool is_disturbed) override {
    // If the queue is full, the samples are lost: the audio run loop must not wait for the measurement.
    ignore(queue_.post(frames.samples, is_disturbed));
  }
  void process() {
    queue_.process_packets([this](std::span<const s16> samples, bool is_disturbed) {
      if (state_ != State::running) return;
      engine_.Process(samples, is_disturbed);
      ++processed_packets_;
      processed_bytes_ += static_cast<u32>(samples.size_bytes());
    });
  }

  IoStatus read_levels(Writer& out) {
    constexpr u64 kHeader = 2 * sizeof(u32);
    const auto refuse = [](const char* condition) {
      return log_driver_failure(FailureKind::condition, condition, IoStatus::bad_argument, "getProperty");
    };
    ExposureMeasurement& measurement = engine_.measurement;
    const u64 most = std::min(measurement.levels_per_read, ExposureMeasurement::kMaxLevels);
    if (out.remaining() < kHeader) return refuse("!(*propertySize < sizeof(EnvSenseBufferData))");
    if (out.remaining() < kHeader + most * sizeof(SoundLevel))
      return refuse(
          "!(*propertySize < sizeof(EnvSenseBufferData) + (numSamplesRequsted * sizeof(EnvSenseFrame)))");
    auto* const levels = reinterpret_cast<SoundLevel*>(out.free_space().data() + kHeader);
    const u32 count = measurement.read({levels, most});
    out.write(u64{count});
    out.skip(count * sizeof(SoundLevel));
    return IoStatus::ok;
  }

  // Sends an event to the host. A sleeping host reads new levels later, but is woken for other events.
  IoStatus send_event(const ExposureEvent& event) override {
    static constexpr const char* kCalls[] = {"_sendNewDataEvent(inEvent)", "_sendSPLTooLoudEvent(inEvent)",
                                             "_sendSPLBufferThresholdEvent(inEvent)"};
    constexpr u16 kReason = 30;
    const HMX_report_header header =
        HMX_report_header_init(static_cast<u16>(kNewLevel + event.type), sizeof event, PacketCategory::report,
                               static_cast<u16>(++sent_events_[event.type]));
    const PayloadPart parts[] = {bytes_of(header), bytes_of(event)};
    const bool is_sent = endpoint && endpoint->adapter.sendReport(*record, event.type ? kReason : 0,
                                                                  event.type ? u32{kWakeHost} : 0, parts);
    const IoStatus status = is_sent ? IoStatus::ok : IoStatus::error;
    ignore(log_driver_failure(FailureKind::call, "ret", status, "_sendNotification"));
    ignore(log_driver_failure(FailureKind::call, kCalls[event.type], status, "_sendEnvSenseEvent"));
    return log_driver_failure(FailureKind::call, "ctrlr->_sendEnvSenseEvent(inEvent)", status,
                              "_sSendEnvSenseEvent");
  }

  RunLoop run_loop_;
  SampleQueue queue_;
  ExposureEngine engine_;
  State state_ = State::created;
  AudioFormat format_;
  MicrophoneInfo microphone_;
  float correction_ = 0;              // in dB, added to the levels
  std::array<u32, 3> sent_events_{};  // number of sent events by type
  u32 processed_packets_ = 0, processed_bytes_ = 0;
  u32 power_requests_ = 0;
};

constinit SoundExposure exposure;
}  // namespace

AUDIO_NODE(sen0, samples);
SERVICE(sound_exposure, exposure);
