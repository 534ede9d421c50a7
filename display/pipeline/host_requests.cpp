// Small requests of the host's driver to the framebuffer and its pipe.
#include "display/expert/platform_expert.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/power.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/platform/gxv_boot_args.h"
#include "display/registry/host_services.h"
#include "display/registry/publications.h"

using GXV::RuntimeProperty;

GXVStatus UnifiedPipeline::check_external_link_support(u32) const {
  return pipe_.is_external_link ? GXV_OK : GXV_UNSUPPORTED;
}

// Reads the size of the display again. When the display was started, the panel may not have had any timings yet.
bool UnifiedPipeline::refresh_digital_out_mode() {
  u32 width = 0, height = 0;
  if (pipe_.is_external_link || is_display_size_known()) return true;
  if (!has_timings() || !pipe_.timing_active_size(&width, &height)) return false;
  set_display_size(width, height);
  return true;
}

void UnifiedPipeline::update_display_size() {
  u32 width = 0, height = 0;
  if (!is_display_size_known() && pipe_.timing_active_size(&width, &height)) set_display_size(width, height);
}

// Returns the shortest and the longest frame period: 1/60 s and 1/24 s, or twice 1/60 s with `fixed_rate`. If the
// board's data contain the exact fixed period, it is returned as the shortest one, and the longest one is 0.
bool UnifiedPipeline::get_refresh_timing(FrameTiming* timing, bool fixed_rate) const {
  if (fixed_rate && timing && pipe_.run_modes().fill_frame_periods(timing)) return true;
  // Fractions of a second, with 32 fractional bits.
  constexpr u64 kSixtieth = 0x444'4444, kTwentyFourth = 0xAAA'AAAA;
  const auto ticks = [](u64 fraction) { return fraction * _ksq_timer_us_to_ticks(1'000'000) >> 32; };
  const u64 longest = fixed_rate ? kSixtieth : kTwentyFourth;
  if (timing) *timing = {kSixtieth, ticks(kSixtieth), longest, ticks(longest), 0, 0};
  return true;
}

bool UnifiedPipeline::setDisplayRefreshProperties() {
  constexpr const char* kNames[] = {"displayMinRefreshInterval", "displayMinRefreshIntervalMachTime",
                                    "displayMaxRefreshInterval", "displayMaxRefreshIntervalMachTime",
                                    "displayRefreshStep",        "displayRefreshStepMachTime"};
  FrameTiming timing;
  if (!get_refresh_timing(&timing, has_fixed_rate)) {
    log_error("%s: get_timing_attributes_gated failed\n", __func__);
    return false;
  }
  const auto shown = make<OSDictionary>();
  for (u32 i = 0; i < timing.size(); ++i)
    shown->setObject(kNames[i], OSNumber::withNumber(static_cast<u32>(timing[i]), 64));
  publish_named_os_dictionary("GXVDisplayRefresh", shown.get());
  return true;
}

bool UnifiedPipeline::refresh_headless_display() {
  refresh_digital_out_mode();
  return pipe_.is_headless;
}

bool UnifiedPipeline::update_display_temperature() {
  if (is_aot_active()) return true;  // the host's power unit measures the temperature, but is asleep now
  const auto unit = HostServices::instance().get_power_unit_service();
  if (!unit) return false;
  if (const auto degrees = read_temperature(*unit)) video_->set_temperature(static_cast<u32>(*degrees));
  return true;
}

// Switches the panel's timings on or off. In normal mode, the display's controller has taken over the frames. It can
// only return them to this core while the timings run, so normal mode must end before the timings stop.
bool UnifiedPipeline::set_timing_enabled(bool on) {
  if (!has_timings()) return false;
  if (!on && pipe_.run_modes().is_normal()) {
    clear_up_pending_swap_gated();
    pipe_.run_modes().prepare_to_stop_timing_generator();
  }
  const bool has_changed = pipe_.set_timing_enabled(on);
  if (on && has_changed) static_cast<void>(pipe_.run_modes().enter_target_run_mode());
  return has_changed;
}

GXVStatus UnifiedPipeline::applyProperty(u32 id, u32 value) {
  const GXVStatus status = properties().setProp(id, value);
  if (status != GXV_OK)
    log_error("%s: setting property %s failed\n", __func__, GXV::getRuntimePropertyName(id));
  return status;
}

GXVStatus UnifiedPipeline::getProp(u32 id, u32* value) const {
  if (pipe_.properties.read(id, value)) return GXV_OK;
  log_error("%s: getting property %s failed\n", __func__, GXV::getRuntimePropertyName(id));
  return GXV_INVALID;
}

GXVStatus UnifiedPipeline::getPropRTPForName(std::string_view name, u32* id) const {
  for (*id = 0; *id < GXV::kRuntimePropertyCount; ++*id)
    if (name == GXV::runtime_properties[*id].name) return GXV_OK;
  log_error("%s: getting property for name %.*s failed\n", __func__, static_cast<int>(name.size()),
            name.data());
  return GXV_INVALID;
}

CallStatus UnifiedPipeline::get_traced_block(u64 context, u32 type, u32 reserved, const BlockHeader& header,
                                             u32 parameters, u64 length, PipeBlockRecord& record) const {
  const TracedScope traced(TraceCode::block_data_begin, type);
  return pipe_.block_data.get_block(context, type, reserved, header, parameters, length, record);
}

bool UnifiedPipeline::has_vsh_calibration() {
  return pipe_.vsh().load_calibration() == GXV_OK && power_.enabled() == 1;
}

// Called when the host falls asleep or wakes up. After it has woken up, reports everything that has changed meanwhile.
void UnifiedPipeline::on_host_power_changed() {
  if (!is_ready_) return;
  if (!link_resumed) {
    pacing_.on_host_asleep();
    return;
  }
  pacing_.on_host_awake();
  reports_.send_stored_reports();
  report_frame_persistence();
  properties().flush();
  published_.flush();
  pipe_.temperature().on_host_awake();
  kick_swap_begin();
}

// Switches the display off before this coprocessor stops, because nothing else could switch it off later.
void UnifiedPipeline::quiesce(bool is_full) {
  if (is_full) workloop.runAction([this] { static_cast<void>(set_power_state_gated(0, false, {})); });
  GXV::PYXPowerManager::instance().quiesce(is_full);
}

void UnifiedPipeline::keep_core_awake(bool on) {
  PYXExpert& expert = *PYXExpert::instance();
  ignore(expert.requestPowerAssertion(on, expert));
}

GXVStatus UnifiedPipeline::set_brightness_level(u32 level) {
  if (is_aot_active()) pacing_.schedule_wake_up_frame();
  return pipe_.properties.set(RuntimeProperty::brightnessLevel, level);
}

void UnifiedPipeline::end_frame_pacing() {
  static_cast<void>(properties().set(RuntimeProperty::enableAOT, false));
}

GXVStatus UnifiedPipeline::request_backlight_modulation(u32 on) {
  static_cast<void>(properties().set(RuntimeProperty::requestPixelBacklightModulation, on != 0));
  return GXV_OK;
}
GXVStatus UnifiedPipeline::set_brightness_correction(u32 factor) {
  return properties().set(RuntimeProperty::brightnessCorrectionB, factor);
}

// The remap mode selects the colour space in which the layers are blended.
namespace {
constexpr u32 kColourRemapModeCount = 5;
}
GXVStatus UnifiedPipeline::set_color_remap_mode(u32 mode) {
  return mode < kColourRemapModeCount ? properties().set(RuntimeProperty::blendOutCSCMethod, mode)
                                      : GXV_INVALID;
}
GXVStatus UnifiedPipeline::get_color_remap_mode(u32* mode) const {
  constexpr u32 kNone = 6;
  if (!mode) {
    log_error("%s: ERROR: mode is NULL\n", __func__);
    return GXV_INVALID;
  }
  *mode = kNone;
  if (!pipe_.is_external_link) return GXV_UNSUPPORTED;
  const u32 method = pipe_.properties.get(RuntimeProperty::blendOutCSCMethod);
  if (method >= kColourRemapModeCount) {
    log_error("%s: internal error -- Failed to translate CSC mode enum\n", __func__);
    return GXV_ERROR;
  }
  *mode = method;
  return GXV_OK;
}
