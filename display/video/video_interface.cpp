#include "display/video/video_interface.h"

#include "display/library/log.h"

bool VideoInterfaceStub::set_mode(u32 colour_id, u32 timing_id) {
  log_error("Calling into the Stub with colorID %d, timingID %d\n", colour_id, timing_id);
  listener_.link_ready();
  return true;
}
