// A crash of the second sensing coprocessor also stops this image, so that both crash logs describe the same moment.
// The host can request such a crash.
#include "kernel/host/crashlog.h"
#include "sense/coprocessor/link/wqn_comm.h"
#include "sense/platform/service_device/comm_device.h"
#include "sense/platform/startup.h"

namespace {
bool is_registered;

[[noreturn]] void crashlog_ep_cb(const void* payload, u32 length, u32 opcode, u32) {
  if (opcode != kCrashText) KSQ_abort("%s: unsupported opcode[%d]", "crashlog_ep_cb", opcode);
  KSQ_abort("%.*s", static_cast<int>(length), static_cast<const char*>(payload));
}

void cvl_crashlog_ep_state(u32 state) { is_registered = state; }

bool request_crash(u8 kind) {
  return is_registered && iop_smd_write_vec(kCoprocessorCrash, &kind, sizeof kind, kCrashRequest) == 0;
}

bool wqn_crashlog_init() {
  crash_other_coprocessor = request_crash;
  return wqn_comm_ep_attach(kCoprocessorCrash, crashlog_ep_cb, cvl_crashlog_ep_state) == 0;
}
}  // namespace

REGISTER_START(coprocessor_crash_log, wqn_crashlog_init);
