#include "display/pipeline/pipe/pipe.h"

#include <algorithm>

#include "display/expert/platform_expert.h"
#include "display/framebuffer/frame_ring.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/platform/devices.h"
#include "display/platform/gxv_boot_args.h"
#include "display/protocol/registry_calls.h"
#include "display/registry/config.h"
#include "display/registry/host_services.h"
#include "display/registry/publications.h"
#include "display/surfaces/active_region.h"
#include "display/surfaces/surface_checks.h"
#include "kernel/threads/wait.h"

namespace GXV {
namespace {
union FrameTrigger {
  static constexpr u32 offset = 0x4602C;
  u32 word = 0;
  Field32<8, 11> frame;
  Bit32<12> triggered;
};
union FrameStatus {
  static constexpr u32 offset = 0x46030;
  u32 word = 0;
  Field32<8, 11> frame;
};
union PipeStatus {
  static constexpr u32 offset = 0x45004;
  u32 word = 0;
  Field32<4, 6> busy;
};
using HardwareVersion = WordRegister<0x46020>;
using RegionOrigin = HalfwordPairRegister<0x458B4>;  // x and y of the part of the panel that a frame updates
using RegionSize = HalfwordPairRegister<0x458B8>;
using RegionEnable = WordRegister<0x45880>;
using SecondaryRegionEnable = WordRegister<0x45884>;
using ActiveSize = HalfwordPairRegister<0x4802C>;  // height and width

UPBlock_PCC_v1::SurfaceKinds surface_kinds_of(const LayerCrossbar& crossbar) {
  UPBlock_PCC_v1::SurfaceKinds shown;
  for (const PlaneInput& plane : crossbar.planes)
    if (plane.layer) (plane.is_rgb ? shown.has_graphics : shown.has_video) = true;
  return shown;
}
}  // namespace

void UPPipe::init() {
  KSQ_require(KSQ_dev_map_registers(&display_pipe_window));
  stream.init(display_pipe_window);
  load_calibrations_.init<&UPPipe::load_calibrations>(*this, framebuffer_.workloop);
  count_picture_.init<&UPPipe::update_picture_statistics>(*this, framebuffer_.workloop);
  brightness_.init(framebuffer_.workloop);
}

bool UPPipe::setup_tunables_base_target(std::string_view name) {
  constexpr const char* kSelection = "bool GXV::UPPipePYX_Vx10::setup_tunables_base_target()";
  if (!tunables_.select_panel(name)) {
    log_error("%s: Tunables Target %s not supported\n", kSelection, name.data());
    return false;
  }
  log_error("%s: Tunables Target %d target_name %s\n", kSelection, tunables_.panel_number(), name.data());
  return true;
}

bool UPPipe::did_boot(std::string_view name) {
  if (!setup_tunables_base_target(name)) return false;
  run_modes_.did_boot();
  panel_processor_.did_boot();
  run_modes_.will_power_on();
  log_error("GXV %s: hwvers %x\n", __func__, stream.read<HardwareVersion>().word);
  publish("K62c_Blending_OK", 1);
  choose_burn_in_processor();
  framebuffer_.setPropertyBool("VDQ is generic pipe", true);
  tunables_.did_boot();  // writes the size of the panel to the registers
  panel = &tunables_.panel();
  timing_.select_panel(*panel);
  timing_active_size(&width, &height);
  prc_.set_frame_size(width, height);
  is_for_boot_loader = PYXExpert::instance()->boot_stage() == 1;
  is_lcd = read_node_u32("lcd-panel", 0) != 0;
  compensation_.did_boot();
  if (!brightness_.did_boot()) return false;
  skips_checks_ = read_node_u32("no-verify", 0) != 0;
  average_bits_.reset(read_node_u32("max-avg-bpp", 0));
  max_bits_.reset(read_node_u32("max-peak-bpp", 0));
  colour_.did_boot(read_host_product_property("primary-calibration-matrix"));
  picture_curves_.did_boot();
  block_data.in_gate = [](const GXVBlockManager::Action& action) {
    return UnifiedPipeline::instance().workloop.runAction(action);
  };
  block_data.with_buffer = [](u64 address, u32 size, const GXVBlockManager::BufferAction& action) {
    const HostMemoryAccess memory(address, size);
    return memory.bytes().empty() ? GXV_NO_RESOURCES : action(memory.bytes());
  };
  block_data.add<&UPPipe::get_headroom>(38, *this);
  faults_.did_boot();
  adds_up_all_ = gxv_boot_arg("gxv_force_crcs", 0) != 0;
  for (UPBlock* const block : blocks_) block->hold(adds_up_all_);
  if (!for_all_blocks(__func__, "did_boot", &UPBlock::did_boot)) return false;
  lateral_leakage_.did_boot();
  temperature_.did_boot(framebuffer_.workloop);
  vsh_.did_boot(compensation_.temperature);
  burn_in_.attach(vsh_);
  panel_settings_.did_boot();
  // In always-on mode, the pipe needs an additional interrupt, so it is notified when this mode changes.
  properties.add_listener(RuntimeProperty::enableAOT, *this);
  for (u32 i = 0; i < interrupts_.size(); ++i)
    interrupts_[i].init<&UPPipe::int_handler, &UPPipe::int_filter>(*this, framebuffer_.workloop,
                                                                   display_pipe_lines[i]);
  return true;
}

bool UPPipe::for_all_blocks(const char* caller, const char* step_name, bool (UPBlock::*visit)()) {
  constexpr u32 kFirst = 1;  // number of the first block in log messages; the tunables have number 0
  for (u32 i = 0; i < std::size(blocks_); ++i)
    if (!(blocks_[i]->*visit)()) {
      log_error("GXV %s: Block %d %s() failed\n", caller, kFirst + i, step_name);
      return false;
    }
  return true;
}

// Starts or stops the panel's timings. While they run, the hardware starts a frame in each period.
bool UPPipe::set_timing_enabled(bool on) {
  if (timing_.is_running() != on) timing_.set_mipi_mode(on);
  if (on) timing_.program_timings();  // the hardware must apply them before the panel signals its frames
  return timing_.set_running(on);
}

bool UPPipe::timing_active_size(u32* width, u32* height) const {
  return timing_.get_active_size(width, height);
}

bool UPPipe::is_idle() const { return stream.read<PipeStatus>().busy == 0; }
u32 UPPipe::restart_frame_index() { return frame_index_ = stream.readDirect<FrameStatus>().frame; }
void UPPipe::request_kpe() { framebuffer_.request_kpe(); }
bool UPPipe::is_changing_mode() const { return framebuffer_.is_changing_mode(); }
bool UPPipe::is_panel_off() const { return framebuffer_.lights_panel() && !is_panel_ready(); }
bool UPPipe::read_node_u32_array(const char* name, std::span<u32> values) {
  return framebuffer_.read_node_u32_array(name, values);
}

ScreenColourSpace UPPipe::get_ideal_screen_space() const {
  return is_headless ? kHeadlessSpace : ScreenColourSpace{call_host(driver_calls::screen_space)};
}
void UPPipe::update_unknown_screen_space() {
  if (screen_space != kUnknownSpace || !link_accepts_calls()) return;
  screen_space = get_ideal_screen_space();
  if (screen_space == kUnknownSpace) return;
  colour_manager_.mark_all_registers_dirty();
  white_point_.matrix().reference_changed();
}
void UPPipe::call_host_before_frame() {
  update_unknown_screen_space();
  brightness_.update();
}
std::vector<u8> UPPipe::read_host_product_property(const char* name) {
  return ::read_host_product_property(name);
}
std::vector<u8> UPPipe::read_host_display_property(const char* name) {
  return ::read_host_display_property(name);
}
BrightnessLimits UPPipe::get_bright_extrema() {
  const auto measured = [](const char* entry) -> std::optional<u32> {
    const u32 nits = read_config_number("backlight-calibration-parameters", entry, 0);
    return nits ? std::optional(nits) : std::nullopt;
  };
  return {measured("lMinPanel"), measured("lMaxPanel")};
}
bool UPPipe::is_panel_ready() const { return framebuffer_.video_interface().is_link_ready(); }
void UPPipe::set_vsh_value(u32 value) {
  log_error("GXV: Setting VSH value %u\n", value);
  framebuffer_.video_interface().set_vsh_value(value);
}
void UPPipe::set_panel_access_by_controller(bool on) {
  framebuffer_.video_interface().set_panel_access_by_controller(on);
}
void UPPipe::enable_vsh_measurement(bool on) {
  framebuffer_.video_interface().enable_vsh_measurement(on);
  histogram_.request_histogram_for_measurement(on);
  request_kpe();
}

void UPPipe::publish(const char* name, u32 value) { framebuffer_.setPropertyU32(name, value); }
void UPPipe::publish_boolean(const char* name, bool value) { framebuffer_.setPropertyBool(name, value); }
void UPPipe::publish_brightness_scale(u32 scale) {
  if (!link_accepts_calls()) {
    PipeServices::publish_brightness_scale(scale);
    return;
  }
  framebuffer_.send_stored_properties();  // otherwise an older scale could follow this one
  call_host(driver_calls::brightness_scale, scale);
}
void UPPipe::publish_u64(const char* name, u64 value) {
  publish_named_os_number(name, OSNumber::withNumber(value, 64).get());
}

std::optional<s32> UPPipe::read_temperature() {
  const auto unit = HostServices::instance().get_power_unit_service();
  return unit ? ::read_temperature(*unit) : std::nullopt;
}

u64 UPPipe::getClockFrequency(u32 index) {
  const auto provider = HostServices::instance().getProviderService();
  return provider ? provider->clock_rate(index) : 0;
}
u64 UPPipe::read_frequency(const char* name) {
  const auto provider = HostServices::instance().getProviderService();
  return provider ? provider->read(UPIOSvcProxy::kU64, name).value_or(0) : 0;
}

// Updates only the changed region of the panel if the request, the panel and all blocks allow it, and otherwise the
// whole panel.
void UPPipe::program_active_region(const SwapRequest& request, const LayerCrossbar& crossbar) {
  constexpr u32 kMaxPartialPanel = 576;
  const bool may_be_partial = updates_parts_ && width <= kMaxPartialPanel && height <= kMaxPartialPanel;
  std::optional region = may_be_partial ? find_active_region(request, crossbar) : std::nullopt;
  const auto is_ready = [&](UPBlock* block) { return !block->held && block->is_ready(*region); };
  bool is_partial = region && std::ranges::all_of(blocks_, is_ready);
  const auto program = [&](UPBlock* block) { return block->program_active_region(*region) == GXV_OK; };
  is_partial = is_partial && map_active_region_to_panel(*region) && std::ranges::all_of(blocks_, program);
  if (!std::exchange(was_partial_, is_partial) && !is_partial) return;
  const Rectangle margin = region && is_partial ? region->margin : Rectangle{};
  stream.write(RegionOrigin(margin.x, margin.y));
  stream.write(RegionSize(margin.width, margin.height));
  if (system_type && !run_modes_.is_normal()) stream.write(SecondaryRegionEnable{is_partial});
  stream.write(RegionEnable{is_partial});
}

void UPPipe::mark_all_registers_dirty() {
  was_partial_ = true;
  for (UPBlock* const block : blocks_) block->mark_all_registers_dirty();
}

GXVStatus UPPipe::program_swap(SwapRequest& request, u32 frame_index, u8 (&planes)[4]) {
  if (frame_index >= FrameRing::kCapacity) {
    log_error("GXV %s: only 4 bits supported for frameID.\n", __func__);
    return GXV_INVALID;
  }
  const u32 written_before = stream.written_registers;
  brightness_.program_frame();
  LayerCrossbar crossbar(request, framebuffer_.displayed_data());
  picture_curves_.program_swap(crossbar);
  headroom_.program_swap(request, {static_cast<float>(white_luminance) / 65536, brightness_.nits()});
  crossbar.get_planes(planes);
  for (u32 i = 0; i < kPlaneCount; ++i)
    if (const GXVStatus status = planes_[i].program_layer(request, crossbar.planes[i]); status != GXV_OK)
      return status;
  const bool is_passthrough = crossbar.is_passthrough();
  program_active_region(request, crossbar);
  blend_.program_degamma(request, crossbar);
  if (const GXVStatus status =
          pixel_compensation_.program_swap(request, surface_kinds_of(crossbar), is_passthrough);
      status != GXV_OK)
    return status;
  for (const auto& [block, name] : programmed_) {
    const BlockTrace traced(name, request);
    if (const GXVStatus status = block.program_frame(request, is_passthrough); status != GXV_OK)
      return status;
  }
  frame_index_ = frame_index;
  swap_flush_stream(request);
  request.written_registers = stream.written_registers - written_before;
  return GXV_OK;
}

GXVStatus UPPipe::get_headroom(HeadroomRecord& record) {
  constexpr float kOne = 0x1'0000, kMax = 0x7FFF'FF80;
  record = {.version = 1,
            .gain = static_cast<s32>(brightness_.gain() * kOne + 0.5f),
            .brightness = static_cast<s32>(brightness_.level())};
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    const Surface* const surface = framebuffer_.displayed_data().layer(i).surface.get();
    if (!surface) continue;
    record.layers[i] = {.is_shown = 1,
                        .ratio = static_cast<s32>(std::min(surface->peak_to_white_ratio() * kOne, kMax)),
                        .surface = surface->id};
  }
  return GXV_OK;
}

bool UPPipe::read_boot_surface(u32* format, InOut<std::array<u64, 3>> addresses,
                               InOut<std::array<u32, 3>> bytes_per_row) const {
  UPBlock_GenPipe_v2::BootSurface surface;
  if (!planes_[0].read_boot_surface(&surface)) return false;
  if (format) *format = surface.format;
  std::ranges::copy(surface.addresses, addresses.to->begin());
  std::ranges::copy(surface.bytes_per_row, bytes_per_row.to->begin());
  return true;
}

void UPPipe::get_max_source_size(u32* width, u32* height) const {
  if (width) *width = kMaxSourceWidth;
  if (height) *height = kMaxSourceHeight;
}

void UPPipe::swap_flush_stream(const SwapRequest& request) {
  if (!GXV::creates_frames(run_modes_.current())) return;
  FrameTrigger trigger;
  trigger.frame = frame_index_;
  trigger.triggered = 1;
  stream.write(trigger);
  run_modes_.queue_frame(request.swap.presentation_time, frame_index_,
                         measures_wear_in_always_on_mode(request));
}

}  // namespace GXV
