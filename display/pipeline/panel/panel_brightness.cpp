#include "display/pipeline/panel/panel_brightness.h"

#include "display/brightness/brightness.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"

namespace GXV {

PanelBrightness::PanelBrightness(PipeServices& pipe, WPMatrixHandler& white, const Blocks& blocks)
    : pipe_(pipe),
      blocks_(blocks),
      correction_(pipe, white),
      scale_(pipe, correction_, blocks.compensation.backlight, [this](float nits) { apply_nits(nits); }),
      dimming_(pipe, [this] { on_dimming_changed(); }),
      level_(pipe.properties, *this, 1 << 16),
      cap_(pipe.properties, *this, pipe.highest_brightness),
      panel_nits_(pipe.properties, *this, kNoValue),
      panel_current_(pipe.properties, *this, kNoValue),
      surroundings_(pipe.properties, 1 << 16),
      follows_picture_(pipe.properties, false) {}

void PanelBrightness::init(KSQ_workloop& workloop) {
  notify_brightness_.init<&PanelBrightness::notify_brightness>(*this, workloop);
  dimming_step_.init<&PanelBrightness::step_dimming_ramp>(*this, workloop);
  worker_ = UPAsynchronousScheduler::create("gxv_backlight", 4096, 16);
}

bool PanelBrightness::did_boot() {
  if (!worker_) {
    log_error("GXV %s: Couldn't allocate scheduler object\n", __func__);
    return false;
  }
  update_limits();
  dimming_.did_boot();
  for (UPBlock_GenPipe_v2& layer : blocks_.layers) layer.set_scale_source(&dimming_.light());
  return true;
}

void PanelBrightness::did_power_on() {
  dimming_.restart();
  light_compensation_ = 1;
  scale_.set_light_compensation(1);
}

void PanelBrightness::will_power_off() {
  if (pipe_.properties.get(RuntimeProperty::enableAOT)) return;
  correction_.reset();
  blocks_.panel_settings.dbsr_compensator().set_code(0);
}

bool PanelBrightness::update_limits() {
  const bool is_known = scale_.update_brightness_limits();
  cap_.set_and_notify_host(pipe_.properties, pipe_.highest_brightness);
  return is_known;
}

void PanelBrightness::rewrite_brightness() {
  scale_.mark_changed();
  update();
}

GXVStatus PanelBrightness::on_property_changed(RuntimeProperty id, bool is_new) {
  switch (id) {
    case RuntimeProperty::brightnessLevel:
      if (is_new || !scale_.level()) brightness_changed(level_);
      break;
    case RuntimeProperty::blNitsCap: scale_.set_brightness_limit(static_cast<float>(cap_) / 65536); break;
    case RuntimeProperty::brightnessLevelMA:
      if (panel_nits_ != kNoValue) schedule_panel_update<u32>(pending_.nits, panel_nits_);
      break;
    case RuntimeProperty::brightnessLevelIDAC:
      if (panel_current_ != kNoValue) schedule_panel_update<u32>(pending_.current, panel_current_);
      break;
    default: break;
  }
  return GXV_OK;
}

void PanelBrightness::brightness_changed(u32 nits) {
  trace(TraceCode::brightness_changed, 2, nits);
  blocks_.subpixels.set_brightness(nits);
  blocks_.compensation.set_level(nits);
  if (pipe_.is_lcd) blocks_.pixel_compensation.set_dim(nits);
  blocks_.leakage.set_level(nits);
  blocks_.vsh.on_brightness_change(nits);
  scale_.brightness_changed(nits);
  step_dimming_ramp();
}

// --- The panel -------------------------------------------------------------------------------------------------------

void PanelBrightness::release() {
  is_held_ = false;
  if (std::exchange(has_waiting_change_, false)) apply_nits(scale_.shown_nits());
}

void PanelBrightness::apply_nits(float nits) {
  const u32 level = static_cast<u32>(nits * 65536);
  // The wear depends on the panel's actual brightness. It can be lower than the requested brightness, because the host
  // can also set a limit.
  blocks_.burn_in.set_level(level);
  if (is_held_ || pipe_.is_panel_off()) {
    has_waiting_change_ = true;
    return;
  }
  trace(TraceCode::brightness_applied, level);
  ++updates_;
  schedule_panel_update(pending_.level, {nits, static_cast<float>(picture_level_)});
}

// Stores a value and starts the worker, which sends the latest values to the panel. However slow the panel's service
// is, at most one action waits for the worker.
template <typename Value>
void PanelBrightness::schedule_panel_update(std::optional<Value>& pending_value, const Value& value) {
  {
    const LockGuard lock(lock_);
    const bool is_scheduled = pending_.level || pending_.nits || pending_.current;
    pending_value = value;
    if (is_scheduled) return;
  }
  static_cast<void>(worker_->startThreadWithAction([this] { update_panel(); }));
}

void PanelBrightness::update_panel() {
  const auto [level, nits, current] = [this] {
    const LockGuard lock(lock_);
    return std::exchange(pending_, {});
  }();
  if (nits) set_panel_nits(static_cast<float>(*nits) / 65536);
  if (current) set_panel_current(*current);
  if (!level) return;
  if (const auto code = brightness_code(level->nits, level->picture)) {
    on_brightness_code_changed(*code);
    set_panel_brightness_code(*code);
  }
}

// Called with a new brightness code of the panel. Only triggers an event: the framebuffer may be waiting for this
// thread, so waiting for the framebuffer's gate here would be a deadlock.
void PanelBrightness::on_brightness_code_changed(u16 code) {
  __atomic_store_n(&brightness_code_, code, __ATOMIC_RELAXED);
  notify_brightness_.trigger();
}
void PanelBrightness::notify_brightness() {
  blocks_.panel_settings.set_brightness(__atomic_load_n(&brightness_code_, __ATOMIC_RELAXED),
                                        scale_.is_dimmed_digitally());
}

// Called when the average level of the picture has changed. The panel receives the brightness together with this level,
// because it may reduce its brightness for bright pictures.
void PanelBrightness::on_picture_level_changed(double level) {
  picture_level_ = level;
  blocks_.burn_in.set_average_picture_level(level);
  if (follows_picture_ && scale_.level()) apply_nits(scale_.shown_nits());
}

// --- Layers ----------------------------------------------------------------------------------------------------------

void PanelBrightness::set_dimming_factor(float part) {
  dimming_.set_target_gain(part);
  on_dimming_changed();
}

void PanelBrightness::apply_edr_scale(float part) {
  dimming_.set_default_layer_brightness(part);
  set_dimming_factor(part);
}

void PanelBrightness::program_frame() { light_compensation_ = dimming_.light_compensation_factor(); }

void PanelBrightness::frame_presented() {
  scale_.set_light_compensation(light_compensation_);
  update();
}

// The layers are dimmed by the target factor, either by the pipe or, while the pipe's dimming is off, by the host. The
// pixel compensation must be told the factor if the host has applied it.
void PanelBrightness::on_dimming_changed() {
  step_dimming_ramp();
  blocks_.pixel_compensation.set_gain(dimming_.is_active() ? 1 : dimming_.target_gain());
}

// Changes the layers' gain by one step, and prepares the next one. Each step requires a new frame.
void PanelBrightness::step_dimming_ramp() {
  if (!dimming_.step()) return;
  write_dimming_command();
  dimming_step_.arm(DimmingRamp::kPeriod);
}

void PanelBrightness::write_dimming_command() {
  // The host allocates the command's memory, which it can't do while it is asleep.
  if (!dimming_command_.commands && !link_resumed) return;
  u32 words = 0, runs = 0;
  UPBlock_GenPipe_v2::get_limits(&words, &runs);
  const u32 layers = static_cast<u32>(blocks_.layers.size());
  if (!begin_pinned_command(pipe_.stream, dimming_command_, layers * words, layers * runs)) return;
  for (UPBlock_GenPipe_v2& layer : blocks_.layers) layer.program_output_matrix();
  if (end_repeatable_command(pipe_.stream)) pipe_.dimming_buffer_ready(dimming_command_);
}

}  // namespace GXV
