// Reports the limits of the pipe to the host, so that it only creates frames that can be shown.
#include "display/link/link.h"
#include "display/pipeline/pipe/pipe.h"
#include "display/protocol/registry_calls.h"
#include "display/registry/publications.h"
#include "display/surfaces/surface_checks.h"

namespace GXV {

void UPPipe::set_mode(const std::optional<PipeClocks::Timing>& mode) {
  mode_ = mode;
  if (mode_) updateFrequencies();
}

bool UPPipe::read_limits() {
  updateFrequencies();
  publish_dictionary("DisplayPipeStrideRequirements",
                     {{"StrideLinearHorizontal", u64{kRowAlignment}}, {"StrideLinearVertical", u64{1}}});
  publish_dictionary("GXVMaxSrcPixels", {{"MaxSrcRectWidth", kMaxSourceWidth},
                                         {"MaxSrcRectTotal", kMaxSourcePixels},
                                         {"MaxSrcBufferWidth", 0x1'0000},
                                         {"MaxSrcBufferHeight", 0x1'0000},
                                         {"MaxVideoSrcDownscalingWidth", clocks_.max_downscaled_width()},
                                         {"VideoClock", clocks_.video_clock()},
                                         {"PixelClock", clocks_.pixel_clock()},
                                         {"GXVMaxCompressedSizeInBytes", kMaxCompressedSize}});
  publish_dictionary("DisplayPipePlaneBaseAlignment",
                     {{"DefaultStride", call_host(driver_calls::default_stride)},
                      {"LinearX_Alignment", kRowAlignment},
                      {"LinearY_Alignment", 1},
                      {"PlaneBaseAlignmentLinear", kRowAlignment}});
  publish_dictionary("GXVScalingLimits", {{"RGBLayer_MinScaleFraction", 4},
                                          {"RGBLayer_MaxScale", 4},
                                          {"YUVLayer_MinScaleFraction", 4},
                                          {"YUVLayer_MaxScale", 4}});
  for (const auto& [name, is_supported] : {std::pair{"GXVSupportsYFlip", true},
                                           {"GXVSupportsXFlip", true},
                                           {"ALSSSupported", true},
                                           {"SPLCSupported", false}})
    publish_named_os_boolean(name, make<OSBoolean>(is_supported).get());
  call_host(driver_calls::limits_published);
  return call_host(driver_calls::limits_accepted) & 0xFF;
}

}  // namespace GXV
