#include "display/blocks/statistics/light.h"

#include <algorithm>

#include "display/library/log.h"
#include "display/library/wait.h"

namespace GXV {
namespace {
using FrameCounter = WordRegister<0x944D8>;
constexpr u32 kEnabledWindowsRegister = 0x94008, kWindowOriginsRegister = 0x94048,
              kWindowSizesRegister = 0x94088, kColourCoefficientsRegister = 0x940C8;
constexpr u32 kBrightnessSumsLowRegister = 0x942D8,
              kBrightnessSumsHighRegister = 0x943D8;  // lower and upper parts of the sums, by channel
constexpr u32 kUnityCoefficient = 256, kSumBitCount = 35;
}  // namespace

bool UPBlock_ALSS_v1::did_boot() {
  pipe.block_data.add<&UPBlock_ALSS_v1::get_config, &UPBlock_ALSS_v1::set_config>(24, *this);
  control_ = stream.read<Control>().word;
  pipe.publish("ALSSRGBCoeffsPrecision", 8);
  pipe.publish("ALSSSumsPrecision", kSumBitCount);
  pipe.publish("ALSSWindowCount", kWindowCount);
  pipe.publish("ALSSChannelCount", kChannelCount);
  return true;
}

// The frame numbers start again at each power-on, so the first frame can have the same number as the previous frame.
bool UPBlock_ALSS_v1::did_power_on() {
  last_counter_ = last_frame_sent_ = kNoFrame;
  return UPBlock::did_power_on();
}

GXVStatus UPBlock_ALSS_v1::program_frame(const SwapRequest&, bool) {
  if (!std::exchange(settings_changed, false)) return GXV_OK;
  Control control{control_};
  control.enabled = is_measuring();
  control_ = control.word;
  stream.write(control);
  std::array<u32, kWindowCount> enabled, starts, sizes;
  for (u32 i = 0; i < kWindowCount; ++i) {
    const auto& window = windows_[i];
    enabled[i] = window.is_enabled;
    starts[i] = (window.x & 0xFFFF) | window.y << 16;
    sizes[i] = (window.width & 0xFFFF) | window.height << 16;
  }
  stream.write(kEnabledWindowsRegister, enabled);
  stream.write(kWindowOriginsRegister, starts);
  stream.write(kWindowSizesRegister, sizes);
  stream.write(kColourCoefficientsRegister, coefficients_);
  return GXV_OK;
}

bool UPBlock_ALSS_v1::is_ready(ActiveRegion& region) {
  constexpr u32 kThirtyTwoPixels = 5;
  if (is_measuring()) region.alignment_shift = std::max(region.alignment_shift, kThirtyTwoPixels);
  return !settings_changed;
}

// --- Sums -----------------------------------------------------------------------------------------------------------

// Lets the hardware copy its sums, which continue to change, and reads the copy. Returns false if the hardware does not
// answer.
bool UPBlock_ALSS_v1::read_brightness_sums() {
  constexpr u32 kTries = 17;
  Control control{control_};
  control.latches = 1;
  // The next frame writes the same bit. Otherwise, it could withdraw the request.
  control_ = control.word;
  stream.writeDirect(control);
  if (!wait_for(kTries, 0, [this] { return !stream.readDirect<Control>().latches; })) return false;
  const u32 counter = stream.readDirect<FrameCounter>().word & 0xFFFF;
  if (std::exchange(last_counter_, counter) == counter) return true;
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    std::array<u32, kWindowCount> low, high;
    stream.readDirect(kBrightnessSumsLowRegister + channel * 4 * kWindowCount, low);
    stream.readDirect(kBrightnessSumsHighRegister + channel * 4 * kWindowCount, high);
    for (u32 i = 0; i < kWindowCount; ++i)
      sums_[channel][i] = (u64{high[i]} << 32 | low[i]) & ((u64{1} << kSumBitCount) - 1);
  }
  return true;
}

void UPBlock_ALSS_v1::int_handler(u32, u32 frame) {
  if (!is_measuring()) return;
  const u64 time = _ksq_timebase_now();
  if (!read_brightness_sums()) return;  // `sums_` still belongs to an earlier frame
  if (std::exchange(last_frame_sent_, frame) != frame) send_data(time, frame);
}

void UPBlock_ALSS_v1::on_panel_stopped() {
  sums_ = {};
  last_counter_ = kNoFrame;
  send_data(_ksq_timebase_now(), kNoFrame);
}

void UPBlock_ALSS_v1::send_data(u64 time, u32 frame) {
  if (!is_capturing_ || !is_for_sensor_ || !callback_) return;
  CapturedFrame& capture = captures_[next_capture_];
  next_capture_ = (next_capture_ + 1) % kMaxRecords;
  if (__atomic_load_n(&capture.is_in_use, __ATOMIC_ACQUIRE)) {
    abort_capture();
    return;
  }
  capture.frame = {.time = time, .frame = frame};
  for (u32 i = 0; i < kWindowCount; ++i)
    if (windows_[i].is_enabled) capture.frame.sums[i] = static_cast<u32>(sums_[0][i]);
  capture.is_in_use = true;
  const GXVStatus status = worker_->startThreadWithAction([this, &capture] {
    callback_(context_, kLightSumsMeasured, &capture.frame);
    __atomic_store_n(&capture.is_in_use, false, __ATOMIC_RELEASE);
  });
  if (status != GXV_OK) capture.is_in_use = false;
}

// Ends the capture, because the worker is too slow. The records that still wait for the worker stay in use until it has
// delivered them.
void UPBlock_ALSS_v1::abort_capture() {
  log_error("%s: capture buffer exhausted, aborting capture\n", "send_data");
  is_capturing_ = false;
  next_capture_ = 0;
  static_cast<void>(
      worker_->startThreadWithAction([this] { callback_(context_, kLightMeasurementAborted, nullptr); }));
}

// --- Settings -------------------------------------------------------------------------------------------------------

GXVStatus UPBlock_ALSS_v1::apply_config(const GXVALSSConfig& record, bool is_for_sensor) {
  is_for_sensor_ = is_for_sensor;
  if (record.version != 1) {
    log_error("GXV: unsupported GXVALSSConfig version: %u\n", record.version);
    return GXV_INVALID;
  }
  if (record.window_count > kWindowCount) {
    log_error("GXV: GXVALSSConfig has %u windows, HW has %u\n", record.window_count, kWindowCount);
    return GXV_INVALID;
  }
  if (record.channel_count > kChannelCount) {
    log_error("GXV: GXVALSSConfig has %u channels, HW has %u\n", record.channel_count, kChannelCount);
    return GXV_INVALID;
  }
  for (u32 i = 0; i < coefficients_.size(); ++i) {
    if (record.coefficients[i] > kUnityCoefficient) return GXV_INVALID;
    coefficients_[i] = record.coefficients[i];
  }
  for (u32 i = 0; i < kWindowCount; ++i) {
    const bool is_enabled = i < record.window_count && record.windows[i].is_enabled;
    windows_[i] = is_enabled ? record.windows[i] : GXVALSSConfig::Window{};
    windows_[i].is_enabled = is_enabled;
  }
  settings_changed = true;
  pipe.request_kpe();
  return GXV_OK;
}

GXVStatus UPBlock_ALSS_v1::get_config(GXVALSSConfig& record) {
  record = {.version = 1, .window_count = kWindowCount, .channel_count = kChannelCount};
  std::ranges::copy(windows_, record.windows);
  std::ranges::copy(coefficients_, record.coefficients);
  for (u32 channel = 0; channel < kChannelCount; ++channel)
    std::ranges::copy(sums_[channel], record.sums[channel]);
  return GXV_OK;
}

GXVStatus UPBlock_ALSS_v1::configure(const LightStatisticsSettings& settings) {
  const auto record = std::make_unique<GXVALSSConfig>();
  record->version = record->channel_count = 1;
  record->window_count = settings.count;
  std::ranges::copy(settings.colours, record->coefficients);
  for (u32 i = 0; i < std::min<u32>(settings.count, std::size(settings.rectangles)); ++i) {
    const auto& [x, y, width, height] = settings.rectangles[i];
    record->windows[i] = {x, y, width, height, 1};
  }
  return apply_config(*record, true);
}

GXVStatus UPBlock_ALSS_v1::configure_callback(LightCallback callback, void* context) {
  if (!is_for_sensor_ || callback_) return GXV_OK;
  if (!callback || !context) {
    log_error("%s: no ALS callback function\n", __func__);
    return GXV_NOT_FOUND;
  }
  worker_ = UPAsynchronousScheduler::create("gxv_alss", 4096, 16);
  context_ = context;
  callback_ = callback;
  return GXV_OK;
}

void UPBlock_ALSS_v1::set_capturing(bool on) {
  is_capturing_ = on;
  settings_changed = true;
  pipe.request_kpe();
  if (on) send_data(_ksq_timebase_now(), last_frame_sent_);
}

GXVStatus UPBlock_ALSS_v1::alss_handler(u64 function, u64 data, u64 context) {
  switch (function) {
    case kConfigureLightStatistics: return configure(*reinterpret_cast<const LightStatisticsSettings*>(data));
    case kEnableLightStatistics: set_capturing(true); return GXV_OK;
    case kAbortLightStatistics:
      log_error("%s: ALSS capture aborted by HMX driver\n", __func__);
      [[fallthrough]];
    case kDisableLightStatistics: set_capturing(false); return GXV_OK;
    case kSetLightStatisticsCallback:
      return configure_callback(reinterpret_cast<LightCallback>(data), reinterpret_cast<void*>(context));
    default: return GXV_OK;
  }
}

}  // namespace GXV
