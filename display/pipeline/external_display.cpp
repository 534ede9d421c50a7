#include "display/pipeline/external_display.h"

#include <algorithm>
#include <utility>

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/pipeline/sink_modes.h"
#include "display/protocol/driver_calls.h"
#include "display/registry/av_properties.h"
#include "display/registry/publications.h"
#include "display/surfaces/surface_checks.h"
#include "kernel/time/timer.h"

namespace GXV {
namespace {
constexpr const char *kTimingsKey = "TimingElements", *kColoursKey = "ColorElements",
                     *kAttributesKey = "DisplayAttributes", *kTransportKey = "Transport",
                     *kEdidUuidKey = "EDID UUID", *kGxvUuidKey = "GXVUUID",
                     *kContainerIdKey = "DisplayContainerID";

void publish_text(const char* key, const Ref<ZLKObject>& value) {
  if (const auto text = _ZLKDynamicCast<ZLKString>(value)) publish_named_zlk_string(key, text.get());
}

void notify_host_of_connection(bool is_connected) {
  call_host(driver_calls::publish_client_value, is_connected);
}
}  // namespace

// --- Connecting and disconnecting ------------------------------------------------------------------------------------

void ExternalDisplay::on_connection_changed(bool is_connected) {
  if (std::exchange(is_connected_, is_connected) == is_connected) return;
  if (is_connected) {
    if (link_calls_allowed) {
      announce_display_to_host();
      return;
    }
    log_error("VideoInterface::Plug callback: AP not ready yet, mark hot-plug pending\n");
    return;
  }
  for (const char* const key :
       {kColoursKey, kTimingsKey, kAttributesKey, kTransportKey, kEdidUuidKey, kContainerIdKey, kGxvUuidKey})
    pipe_.removeProperty(key);
  uses_link_ = false;
  pipe_.on_display_lost(false);
  if (link_calls_allowed) notify_host_of_connection(false);
}

void ExternalDisplay::on_host_started() {
  if (!is_connected_) return;
  log_error("%s: trigger pending HPD notification\n", "start_tarmac_gated");
  announce_display_to_host();
}

void ExternalDisplay::announce_display_to_host() {
  videointerface_filter_modes();
  notify_host_of_connection(true);
}

void ExternalDisplay::videointerface_filter_modes() {
  const VideoSink sink = pipe_.video_interface().sink();
  if (sink.colours) publish_av_property(kColoursKey, *usable_colours(*sink.colours));
  if (sink.timings)
    publish_av_property(kTimingsKey, *usable_timings(*sink.timings, kMaxSourceWidth, kMaxSourceHeight));
  if (sink.attributes) publish_av_property(kAttributesKey, *sink.attributes);
  if (sink.transport) publish_av_property(kTransportKey, *sink.transport);
  publish_text(kEdidUuidKey, sink.identity);
  publish_text(kGxvUuidKey, sink.identity);
  publish_text(kContainerIdKey, sink.container);
}

// --- The display's mode ----------------------------------------------------------------------------------------------

GXVStatus ExternalDisplay::choose_mode(u32 colour_id, u32 timing_id) {
  const VideoInterface& video = pipe_.video_interface();
  const bool is_forced = std::exchange(forces_mode_, false);
  const auto mode = video.mode();
  const bool is_set =
      mode && mode->timing.id == timing_id && mode->colour.id == colour_id && video.is_link_ready();
  if (is_set && !is_forced) {
    log_error("%s: Already set to timingID: %d colorID: %d. %dx%d link: %d\n", "set_digital_out_mode_impl",
              timing_id, colour_id, mode->timing.width, mode->timing.height, 1);
    return GXV_OK;
  }
  // If the link does not report the display's modes, every mode is accepted.
  const auto has = [](const auto& modes, u32 id) {
    return modes.empty() || std::ranges::any_of(modes, [=](const auto& mode) { return mode.id == id; });
  };
  if (!has(video.timings(), timing_id) || !has(video.colours(), colour_id)) return GXV_REFUSED;
  is_changing_mode_ = true;
  const GXVStatus status = change_mode(colour_id, timing_id);
  is_changing_mode_ = false;
  return status;
}

// Makes the display dark during the change. If the link refuses the new mode, the display returns to the old one.
GXVStatus ExternalDisplay::change_mode(u32 colour_id, u32 timing_id) {
  constexpr u32 kUntilDark = 200'000;  // in microseconds
  VideoInterface& video = pipe_.video_interface();
  uses_link_ = false;
  pipe_.on_display_lost(true);
  workloop_.commandSleep(&is_changing_mode_, _ksq_timebase_now() + _ksq_timer_us_to_ticks(kUntilDark));
  log_error("%s: timingID: %d colorID: %d\n", "set_digital_out_mode_impl", timing_id, colour_id);
  if (video.set_mode(colour_id, timing_id)) return pipe_.on_mode_changed();
  if (video.is_link_ready()) static_cast<void>(pipe_.on_mode_changed());
  return GXV_REFUSED;
}

}  // namespace GXV
