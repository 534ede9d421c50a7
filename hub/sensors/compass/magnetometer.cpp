#include "hub/sensors/compass/magnetometer.h"

#include <algorithm>
#include <cmath>

#include "kernel/host/io_reporting.h"

using namespace compass;

namespace {
constexpr ChipSetting kIntervalCodes[] = {{100'000, 3}, {20'000, 2}, {10'000, 1}, {5'000, 0}};

float max_component(const MagneticField& field) {
  return std::max({std::fabs(field[0]), std::fabs(field[1]), std::fabs(field[2])});
}
}  // namespace

struct [[gnu::packed]] Magnetometer::Diagnostics {
  u32 version = 2, length = sizeof(Diagnostics);
  MagneticField uncorrected;
  u32 charger_version;
  float charger_input;
  MagneticField charger_coefficients;
  u32 current_mode;
  float current_input;
  MagneticField negative_coefficients, positive_coefficients;
  u32 soft_iron_matrix_format;
  FieldMatrix cross_axis;
  MagneticField hard_iron;
  std::array<u8, 9> small_matrix;
  Axes offsets;
  Matrix3 soft_iron;
};

// Functions that identify the chip.

IoStatus Magnetometer::identify() {
  IoStatus status = read(compass::kDeviceId, identity_);  // the chip's first answer is invalid
  u8 other = 0;
  if (status == IoStatus::ok) status = read(compass::kDeviceId, identity_);
  if (status == IoStatus::ok) status = read(kSecondDeviceId, other);
  if (status == IoStatus::ok) status = read(compass::kRevision, revision_);
  if (status != IoStatus::ok) return HMX_failure(status);
  if (identity_ == model_.identity || other == model_.other_identity) return IoStatus::ok;
  HMX_log(kLogDebug, "%s::probe -- Unknown device ID 0x%x", model_.name, identity_);
  return IoStatus::no_device;
}

IoStatus Magnetometer::probe(u32&) {
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  port_.configure(HMXRegisterPort::kStreamChannel);
  port_.enable(HMXRegisterPort::kStreamChannel, 1);
  const IoStatus status = identify();
  const char* const answer = status == IoStatus::ok ? "" : "NOT ";
  if (model_.logs_tag)
    HMX_log(kLogDebug, "%s(%#x) device %sfound.", model_.name, record->tag, answer);
  else
    HMX_log(kLogDebug, "%s device %sfound.", model_.name, answer);
  return status;
}

IoStatus Magnetometer::start(RunLoop& main) {
  if (const IoStatus status = wake(); status != IoStatus::ok) return HMX_failure(status);
  set_interval_table(kIntervalCodes);
  resetOrientation();
  setDeviceInfo(identity_, model_.vendor, model_.product, model_.version);
  frames_.init<&Magnetometer::drainFifo, &Magnetometer::restart>(this);
  frames_.attach(main, port_);
  arm_fifo_reads();
  return IoStatus::ok;
}

void Magnetometer::systemReady(RunLoop& main) {
  SensorWithRegisterPort::systemReady(main);
  report_counter("Mismatch_ODR_Packet_Count", counters_.wrong_rates);
  report_counter("Invalid_Packet_Count", counters_.invalid);
  report_counter("Sample_Value_Jump", counters_.jumps);
  report_counter("Jump_Max_AxisVal", counters_.longest_jump);
  report_counter("Rsvd_Bad_Bytes", counters_.reserved);
  report_counter("Sample_Spikes", counters_.spikes);
}

void Magnetometer::report_counter(const char* name, u64& counter) {
  const KSQ_state_report report{reinterpret_cast<u64>(&counter), name, model_.name, kIoReportSimple};
  const auto read = [](void* value) { return *static_cast<const u64*>(value); };
  ignore(_ksq_state_report_register(&report, read, &counter));
}

// Functions that operate the chip

IoStatus Magnetometer::configureRate(u32 interval, u32 latency, u32 mode, u32) {
  constexpr u32 kDefaultMode = 2;
  const ChipSetting& rate = lookupInterval(interval);
  const bool is_usual = mode == 0 || mode == kDefaultMode;
  const u8 before = control_.word;
  control_.mode = is_usual ? kBatchMode : kSingleSampleMode;
  if (control_.word != before) {
    if (const IoStatus status = write_control(); status != IoStatus::ok) {
      control_.word = before;
      return HMX_failure(status);
    }
    on_mode_changed(rate.value);
  }
  if (rate.value != rates.report) {
    control_.rate = static_cast<u8>(rate.code);
    if (const IoStatus status = write_control(); status != IoStatus::ok) {
      control_.rate = expected_rate_;
      return HMX_failure(status);
    }
    expected_rate_ = control_.rate;
  }
  notifyStateChange(rate.value, rate.value, is_usual ? kBatches : kSingleSamples);
  updateWatermark(rates.report, latency);
  return IoStatus::ok;
}

IoStatus Magnetometer::setActive(bool on) {
  if (!on) frames_.set_expected_period(0);
  return IoStatus::ok;
}

void Magnetometer::arm_fifo_reads() {
  read_fifo_[0] = set_read_address(model_.fifo);
  read_fifo_[1] = read_bytes(model_.status + watermark_ * sizeof(Frame));
  frames_.arm(read_fifo_, watermark_ <= kRingCapacity ? kRingCapacity / watermark_ : 1);
}

void Magnetometer::updateWatermark(u32 interval, u32 latency) {
  const u32 wanted = interval && latency ? std::clamp(latency / interval, 1u, kMaxSamples) : kMaxSamples;
  if (wanted != watermark_) start_fifo(wanted);
  setBatchPeriod(watermark_ * interval);
  update_frames_per_interrupt();
}

// Sets how many frames are collected. They use at most half of the ring; the rest is for frames that arrive while the
// core is busy.
void Magnetometer::update_frames_per_interrupt() {
  const u32 period = rates.batch_period;
  const u32 frames = period ? std::clamp(rates.max_latency / period, 1u, kRingCapacity / 2 / watermark_) : 1;
  frames_.set_frames_per_interrupt(frames);
  frames_.set_expected_period(u64{frames} * period);
}

void Magnetometer::start_fifo(u32 watermark) {
  stop_fifo();
  frames_.disarm();
  watermark_ = static_cast<u8>(watermark);
  arm_fifo_reads();
  if (const IoStatus status = write(kFifoControl, fifo_control_value()); status != IoStatus::ok)
    ignore(HMX_failure(status));
}

// Restarts the FIFO. Also writes the settings again, because the chip may have lost them.
void Magnetometer::restart() {
  drainFifo();
  IoStatus status = write_settings();
  start_fifo(watermark_);
  update_frames_per_interrupt();
  if (status == IoStatus::ok) status = write_control();
  if (status != IoStatus::ok) ignore(HMX_failure(status));
}

// Functions that process frames.

bool Magnetometer::drainFifo() {
  constexpr u32 kMaxBytes = sizeof(u16) + 4 * sizeof(Frame);
  std::array<std::byte, kMaxBytes> bytes;
  if (frames_.has_woken_core()) controller->count_wakeup();
  const u32 count = watermark_;
  const auto used = std::span(bytes).first(model_.status + count * sizeof(Frame));
  for (u64 time; frames_.pop_frame(used, time);) {
    Reader reader(used);
    if (model_.status) fifo_status_ = reader.read<u16>();
    for (u32 i = 0; i < count; ++i)
      process_frame(reader.read<Frame>(), time - u64{count - 1 - i} * rates.report);
  }
  return true;
}

void Magnetometer::process_frame(const Frame& frame, u64 time) {
  const FrameContent content = classify_frame(frame);
  if (content == FrameContent::bad) return on_bad_frame();
  on_good_frame();
  if (content == FrameContent::empty) {
    HMX_log(kLogError, "Compass Data Packet valid but compass field invalid");
    return;
  }
  prepare_field_correction();
  Axes values;
  const MagneticField field =
      output_mode == OutputMode::processed
          ? correct(scale_field(frame), frame.temperature)
          : MagneticField{static_cast<float>(frame.field[0]), static_cast<float>(frame.field[1]),
                          static_cast<float>(frame.field[2])};
  for (u32 i = 0; i < values.size(); ++i) values[i] = to_q16(field[i]);
  const u32 temperature = static_cast<u32>(temperature_of(frame));
  if (!sends_diagnostics()) return processSample(time, temperature, values);
  const Diagnostics diagnostics = diagnose(frame);
  processSample(time, temperature, values, bytes_of(diagnostics));
}

Magnetometer::FrameContent Magnetometer::classify_frame(const Frame& frame) {
  const FrameStatus status{frame.status};
  const FrameContent used = status.has_field ? FrameContent::good : FrameContent::empty;
  if (frame.marker == kEmptyFifoMarker || is_all_ones(bytes_of(frame))) {
    ++counters_.invalid;
    return FrameContent::bad;
  }
  if (status.rate != expected_rate_) {
    ++counters_.wrong_rates;
    return used;
  }
  if (frame.ones != kFrameCheckOnes || frame.pattern != kFrameCheckPattern) {
    ++counters_.reserved;
    return FrameContent::bad;
  }
  if (!status.has_field) {
    ignore(HMX_failure(IoStatus::error));
    return used;
  }
  const auto is_at_limit = [](s16 axis) { return axis == 0x7FFF || axis == -0x8000; };
  if (std::ranges::any_of(frame.field, is_at_limit)) ++counters_.saturated;
  return is_spike(scale_field(frame), temperature_of(frame)) ? FrameContent::bad : used;
}

// Returns whether the field has jumped to an impossible value, which is `kSpike` or more. Jumps to smaller values are
// only counted, because a magnet near the watch can cause them.
bool Magnetometer::is_spike(const MagneticField& field, s32 temperature) {
  constexpr float kJump = 500, kSpike = 2400;
  const MagneticField step{field[0] - last_[0], field[1] - last_[1], field[2] - last_[2]};
  const float longest = max_component(field);
  if (has_last_ && max_component(step) > kJump) {
    ++counters_.jumps;
    counters_.longest_jump = std::max(counters_.longest_jump, static_cast<u64>(longest * 65536));
    if (longest >= kSpike) {
      ++counters_.spikes;
      has_last_ = false;
      return true;
    }
  }
  last_ = field;
  last_temperature_ = temperature;
  has_last_ = true;
  return false;
}

MagneticField Magnetometer::scale_field(const Frame& frame) const {
  MagneticField field;
  for (u32 i = 0; i < field.size(); ++i) field[i] = static_cast<float>(frame.field[i]) * sensitivity_;
  return field;
}

s32 Magnetometer::temperature_of(const Frame& frame) const {
  const bool is_there = FrameStatus{frame.status}.has_temperature;
  return is_there ? frame.temperature * model_.temperature_step + model_.temperature_at_0 : 0;
}

Magnetometer::Diagnostics Magnetometer::diagnose(const Frame& frame) {
  static_assert(sizeof(Diagnostics) == 181);
  Diagnostics all{
      .uncorrected = scale_field(frame),
      .charger_version = charger_.version,
      .charger_input = charger_.input,
      .charger_coefficients = charger_.coefficients,
      .current_mode = current_.mode,
      .current_input = current_.input,
      .negative_coefficients = current_.negative,
      .positive_coefficients = current_.positive,
      .soft_iron_matrix_format = soft_iron_matrix_format(),
      .cross_axis = cross_axis_,
      .hard_iron = {from_q16(hard_iron()[0]), from_q16(hard_iron()[1]), from_q16(hard_iron()[2])}};
  const auto fill = [this](u32 key, void* value, u64 size) {
    Writer out(std::span(static_cast<u8*>(value), size));
    ignore(getProperty(key, out, nullptr));
  };
  fill(kCompactCalibrationMatrix, &all.small_matrix, sizeof all.small_matrix);
  fill(kOffsets, &all.offsets, sizeof all.offsets);
  fill(kSoftIron, &all.soft_iron, sizeof all.soft_iron);
  return all;
}

// Applies the correction that the host has defined. `values` must already contain all other corrections.
Axes Magnetometer::postProcess(const Axes& values) {
  Axes corrected = values;
  if (host_.has_charger)
    for (u32 i = 0; i < corrected.size(); ++i)
      corrected[i] -= static_cast<s32>(s64{host_.charger[i]} * to_q16(charger_.input) >> 16);
  return host_.has_matrix ? multiply_q16(host_.matrix, corrected) : corrected;
}

// Functions whose results depend on the chip.

u32 Magnetometer::noiseAmplitude(u32 level) {
  return static_cast<u32>(sensitivity_ * static_cast<float>(static_cast<s32>(level)));
}

IoStatus Magnetometer::readChipInterval(u32& interval) {
  compass::Control control;
  if (const IoStatus status = read(compass::kControl, control.word); status != IoStatus::ok) return status;
  const ChipSetting* const found = HMX_interval_table_find(kIntervalCodes, control.rate);
  if (!found) return IoStatus::not_found;
  interval = control.rate ? found->value : 0;
  return IoStatus::ok;
}

IoStatus Magnetometer::readChipState(Writer& out) {
  compass::Control control;
  if (const IoStatus status = read(compass::kControl, control.word); status != IoStatus::ok) return status;
  u32 state = 0;
  if (control.mode == kBatchMode) state = kBatches;
  if (control.mode == kSingleSampleMode) state = kSingleSamples;
  return HMX_reply_u32(out, state);
}
