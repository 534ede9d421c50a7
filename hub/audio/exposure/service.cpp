// "bev-envsense": listens for a while in each period, and tells the host how loud it was. All of it lives on a run loop of
// its own; the samples come over from the audio run loop through a few slots.
#include "hub/audio/service.h"

#include <bit>

#include "common/bytes.h"
#include "hub/audio/exposure/measurement.h"
#include "hub/audio/microphone/listener.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/services/table.h"
#include "kernel/boot/version.h"

namespace {
constinit ListenerNode samples;

class SoundExposure final : public HMXService, AudioListener {
 public:
  IoStatus init(RunLoop&) override {
    run_loop = &run_loop_;
    run_loop_.init("envsense", nullptr, kStack, kPriority);
    period_.init<&SoundExposure::begin_period>(this);
    window_.init<&SoundExposure::end_window>(this);
    arrived_.init<&SoundExposure::process>(this);
    run_loop_.addEventSource(period_);
    run_loop_.addEventSource(window_);
    run_loop_.addEventSource(arrived_);
    samples.listener = this;
    return IoStatus::ok;
  }

  void systemReady(RunLoop&) override {
    state_ = State::ready;
    MicrophoneFacts microphone;
    if (read_facts(microphone) == IoStatus::ok && measurement_.configure({}, microphone) == IoStatus::ok)
      HMX_log(kLogDebug, "EnvSense ready!! <%s>", KSQ_client_version_string);
    else
      HMX_log(kLogError, "%s::%s EnvSense not ready!! <%s>", "EnvSenseController", "systemReady",
              KSQ_client_version_string);
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    const auto answer = [&](const auto& value) {
      return out.write(value) ? IoStatus::ok : IoStatus::bad_argument;
    };
    const MicrophoneFacts& microphone = measurement_.microphone();
    switch (key) {
      case kServiceKind: return answer(u32{'sens'});
      case kExposureState: return answer(state_);
      case kBytesPerFrame: return answer(u32{sizeof(s16)});
      case kChannelCount: return answer(u32{1});
      case kSamplesPerSecond: return answer(microphone.rate);
      case kProcessedPackets: return answer(processed_packets_);
      case kProcessedBytes: return answer(processed_bytes_);
      case kThreadPriority: return answer(kPriority);
      case kThreadStack: return answer(u32{kStack});
      case kWaitingPackets: return answer(waiting());
      case kWaitingBytes: return answer(waiting_bytes());
      case kNewLevelCount:
      case kTooLoudCount:
      case kManyLevelsCount: return answer(told_[key - kNewLevelCount]);
      case kWaitingLevels: return answer(measurement_.waiting());
      case kLevelSize: return answer(u32{sizeof(SoundLevel)});
      case kExposureConfiguration: return answer(measurement_.configuration());
      case kLevels: return read_levels(out);
      case kLastLevel: return answer(measurement_.last_level);
      case kLostLevels: return answer(measurement_.lost);
      case kLevelsPerRead: return answer(measurement_.levels_per_read);
      case kMeasuredSamples: return answer(measurement_.last_count);
      case kDelay: return answer(microphone.delay());
      case kCalibration: return answer(microphone.correction());
      case kMissedPeriods: return answer(measurement_.missed);
      case kDisturbedPeriods: return answer(measurement_.disturbed);
      case kPlayedLevel: return answer(u32{0});
      default: return HMXService::getProperty(key, out, client);
    }
  }

  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    Reader reader(data);
    if (key == kExposureConfiguration) {
      const auto wanted = reader.read<ExposureConfiguration>();
      return reader.failed() ? IoStatus::bad_argument : configure(wanted);
    }
    const u32 value = reader.read<u32>();
    if (key < kExposurePropertyCount && reader.failed()) return IoStatus::bad_argument;
    switch (key) {
      case kLevelsPerRead: return measurement_.levels_per_read = value, IoStatus::ok;
      case kMissedPeriods: return measurement_.missed = 0, IoStatus::ok;
      case kDisturbedPeriods: return measurement_.disturbed = 0, IoStatus::ok;
      case kPlayedLevel:
        measurement_.played_level = value ? std::optional(static_cast<float>(value)) : std::nullopt;
        return IoStatus::ok;
      default:
        return key < kExposurePropertyCount ? IoStatus::not_writable
                                            : HMXService::setProperty(key, data, client);
    }
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    switch (code) {
      case kEcho: return out.write_part(data.data(), data.size()), IoStatus::ok;
      case kBanner: {
        const std::string_view version = KSQ_client_version_string;
        return out.write_part(version.data(), version.size() + 1), IoStatus::ok;
      }
      case kStartMeasuring: return start_measuring();
      case kStopMeasuring: return stop_measuring();
      case kNoExposureCommand: return IoStatus::ok;
      default: return HMXService::processCommand(code, data, out);
    }
  }

 private:
  static constexpr u64 kStack = 6144;
  static constexpr u32 kPriority = 13, kSlots = 4;
  enum class State : u32 { starting = 'init', ready = 'redy', configured = 'cnfg', running = 'runn' };

  struct Slot {
    u32 size;
    bool is_disturbed;
    std::array<std::byte, ListenerNode::kMostBytes> samples;
  };

  static IoStatus read_facts(MicrophoneFacts& microphone) {
    const auto read = [](u32 property, auto& value) {
      std::array<u8, sizeof value> bytes{};
      Writer out(bytes);
      const IoStatus status = getDeviceProperty('dos0', property, out);
      if (status == IoStatus::ok) std::memcpy(&value, bytes.data(), sizeof value);
      return status;
    };
    AudioFormat format;
    for (const IoStatus status :
         {read(302, format), read(400, microphone.turn_on_time), read(401, microphone.settle_time),
          read(402, microphone.sensitivity), read(403, microphone.calibration)})
      if (status != IoStatus::ok) return HMX_failure(status);
    microphone.rate = format.rate;
    return IoStatus::ok;
  }

  // What its state does not allow.
  IoStatus refuse(const char* operation) const {
    constexpr const char* kName = "EnvSenseController";
    if (state_ == State::running) {
      HMX_log(kLogError, "%s::%s busy", kName, operation);
      return IoStatus::busy;
    }
    if (state_ == State::ready) {
      HMX_log(kLogError, "%s::%s - not configured", kName, operation);
      return IoStatus::not_ready;
    }
    HMX_log(kLogError, "%s::%s - offline, current state: %s", kName, operation,
            FourCharacters(static_cast<u32>(state_)).text);
    return IoStatus::offline;
  }

  IoStatus configure(const ExposureConfiguration& wanted) {
    if (state_ == State::running || state_ == State::starting) return refuse("_configure");
    MicrophoneFacts microphone;
    if (const IoStatus status = read_facts(microphone); status != IoStatus::ok) return status;
    const IoStatus status = measurement_.configure(wanted, microphone);
    if (status != IoStatus::ok) return HMX_failure(status);
    return state_ = State::configured, status;
  }

  IoStatus start_measuring() {
    if (state_ == State::running) return IoStatus::ok;
    if (state_ != State::configured) return refuse("_start");
    state_ = State::running;
    period_.every(u64{measurement_.configuration().period} * 1000);
    ignore(listen(true));
    return IoStatus::ok;
  }

  IoStatus stop_measuring() {
    if (state_ == State::starting) return refuse("_reset");
    processed_packets_ = processed_bytes_ = 0;
    if (state_ == State::ready) return IoStatus::ok;
    period_.stop();
    window_.stop();
    state_ = State::configured;
    const IoStatus status = listen(false);
    measurement_.reset();
    return status;
  }

  // Others are served while the microphone takes its time: it may not be wanted any more when it is there.
  IoStatus listen(bool on) {
    if (is_paused_) return IoStatus::busy;
    IoStatus status = request_audio_state('dos0', on ? AudioState::running : AudioState::idle);
    if (on && status == IoStatus::ok && state_ != State::running)
      status = request_audio_state('dos0', AudioState::idle);
    return status;
  }

  void begin_period() {
    const IoStatus status = listen(true);
    if (state_ != State::running) return;
    if (status != IoStatus::ok) {
      measurement_.miss();
      if (status != IoStatus::busy)
        HMX_log(kLogError, "enableDosimetryInput failed, %s() line %d, status: 0x%x", "dosimetryPeriodTimer",
                __LINE__, static_cast<u32>(status));
    } else if (measurement_.is_continuous()) {
      finish(measurement_.configuration().period);
    } else {
      window_.after(u64{measurement_.on_time()} * 1000);
    }
  }
  void end_window() {
    ignore(listen(false));
    if (state_ == State::running) finish(measurement_.on_time());
  }

  void pause(bool on) override {
    run_loop->run([this, on] { is_paused_ = on; });
  }

  void hear(const AudioFrames& frames, bool is_disturbed) override {
    if (waiting() == kSlots) return;
    Slot& slot = slots_[written_ % kSlots];
    slot.size = static_cast<u32>(frames.samples.size());
    slot.is_disturbed = is_disturbed;
    std::ranges::copy(frames.samples, slot.samples.begin());
    __atomic_store_n(&written_, written_ + 1, __ATOMIC_RELEASE);
    arrived_.signal();
  }
  u32 waiting() const {
    return __atomic_load_n(&written_, __ATOMIC_ACQUIRE) - __atomic_load_n(&read_, __ATOMIC_ACQUIRE);
  }
  u32 waiting_bytes() const {
    u32 bytes = 0;
    for (u32 i = read_; i != __atomic_load_n(&written_, __ATOMIC_ACQUIRE); ++i)
      bytes += slots_[i % kSlots].size;
    return bytes;
  }
  void process() {
    for (; waiting(); __atomic_store_n(&read_, read_ + 1, __ATOMIC_RELEASE)) {
      const Slot& slot = slots_[read_ % kSlots];
      if (state_ != State::running) continue;
      measurement_.hear(std::span(slot.samples).first(slot.size), slot.is_disturbed);
      ++processed_packets_;
      processed_bytes_ += slot.size;
    }
  }

  IoStatus read_levels(Writer& out) {
    constexpr u64 kHeader = 2 * sizeof(u32);
    const u64 most = std::min(measurement_.levels_per_read, ExposureMeasurement::kMostLevels);
    if (out.left() < kHeader + most * sizeof(SoundLevel)) return IoStatus::bad_argument;
    auto* const levels = reinterpret_cast<SoundLevel*>(out.rest().data() + kHeader);
    const u32 count = measurement_.read({levels, most});
    out.write(u64{count});
    out.skip(count * sizeof(SoundLevel));
    return IoStatus::ok;
  }

  // New levels wait for a host that sleeps; for the others it is woken.
  void finish(u32 elapsed) {
    constexpr u32 kReason = 30;
    const auto event = measurement_.finish(HMX_get_time(), elapsed);
    if (!event || !endpoint) return;
    const u16 type = static_cast<u16>(kNewLevel + event->type);
    const HMX_report_header header = HMX_report_header_init(type, sizeof *event, PacketCategory::report,
                                                            static_cast<u16>(++told_[event->type]));
    const RingPart parts[] = {bytes_of(header), bytes_of(*event)};
    if (!endpoint->adapter.sendReport(*record, event->type ? kReason : 0, event->type ? u32{kWakeHost} : 0,
                                      parts))
      HMX_log(kLogError, "%s: report %d is lost", record->name, type);
  }

  RunLoop run_loop_;
  TimerRunLoopEventSource period_{}, window_{};
  RunLoopEventSource arrived_{};
  State state_ = State::starting;
  bool is_paused_ = false;
  ExposureMeasurement measurement_;
  std::array<u32, 3> told_{};  // by type of event
  u32 processed_packets_ = 0, processed_bytes_ = 0;
  std::array<Slot, kSlots> slots_{};
  u32 written_ = 0, read_ = 0;
};

constinit SoundExposure exposure;
}  // namespace

AUDIO_NODE(sen0, samples);
SERVICE(sound_exposure, exposure);
