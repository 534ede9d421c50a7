#include "display/video/video_interface.h"

#include "display/library/log.h"
#include "display/protocol/registry_calls.h"

void VideoInterface::request_lcd_enable_function() {
  static constexpr const char* kName = "function-lcd_enable";
  const auto found = [self = Ref<VideoInterface>(this)](Ref<GXV::UPVAFProxy> function) {
    if (!function) log_error("GXV arm_fn_search: Couldn't allocate VelkoARMFunction for %s\n", kName);
    self->panel_function_ = std::move(function);
  };
  if (GXV::UPVAFProxy::withServiceAsync(kProviderServiceCode, kName, GXV::PlatformFunctionRelay::kLcd,
                                        found) != GXV_OK)
    log_error("%s: lcd_fn_search failed\n", "arm_fn_search");
}

std::optional<DisplayPrimaries> VideoInterface::primaries(bool for_dolby_vision) const {
  const auto attributes = _ZLKDynamicCast<ZLKDictionary>(sink().attributes);
  return attributes ? read_primaries(*attributes, for_dolby_vision) : std::nullopt;
}

VideoInterfaceStub::VideoInterfaceStub(Listener& listener) : listener_(listener) {
  log_error("GXV using stub Video Interface adapter\n");
}

bool VideoInterfaceStub::set_mode(u32 colour_id, u32 timing_id) {
  log_error("Calling into the Stub with colorID %d, timingID %d\n", colour_id, timing_id);
  listener_.on_link_ready();
  return true;
}
