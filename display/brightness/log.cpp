#include "display/brightness/log.h"

#include "display/platform/boot_args.h"

namespace {
u32 configured_log_level() {
  static constinit u32 level = ~0u;  // set by the first log message; two threads would set the same value
  if (level == ~0u) {
    level = boot_arg("ltq_pyx_log_level", 0);
    if (level) zlk_log(kLogServiceTree, "ltq_enable_pyx_logs = %d", level);
  }
  return level;
}
}  // namespace

void ltq_log(LtqLogLevel detail, const char* format, ...) {
  if (configured_log_level() < detail) return;
  std::va_list arguments;
  va_start(arguments, format);
  zlk_vlog(kLogServiceTree, format, arguments);
  va_end(arguments);
}
