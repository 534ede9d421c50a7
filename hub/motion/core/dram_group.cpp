#include "hub/motion/core/dram_group.h"

#include "hub/framework/log.h"

namespace {
void assert_ok(IoStatus status, const char* text, u32 line = __builtin_LINE()) {
  if (status == IoStatus::ok) return;
  HMX_log(kLogError, "%s failed 0x%x", text, static_cast<u32>(status));
  HMX_assert_fail_str(text, __builtin_FILE(), line);
}
}  // namespace

void QVREventDramGroupDispatcher::init(HMX_dram_client::Callback callback, void* object) {
  assert_ok(HMX_dram_client_init(&client_, callback, object), "HMX_dram_client_init");
}

void QVREventDramGroupDispatcher::run() { assert_ok(HMX_dram_client_run(&client_), "HMX_dram_client_run"); }
void QVREventDramGroupDispatcher::stop() {
  assert_ok(HMX_dram_client_stop(&client_), "HMX_dram_client_stop");
}
