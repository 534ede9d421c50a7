#include "sense/platform/sequencers.h"

#include "sense/platform/devices.h"
#include "sense/platform/startup.h"

namespace {
bool scm_ctrl_init() {
  start_sequencer(serial_interface, sequencer);
  return true;
}
}  // namespace

REGISTER_START(sequencer, scm_ctrl_init);
