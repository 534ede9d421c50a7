#include "hub/framework/log.h"

#include "hub/framework/logging/packed_log.h"
#include "kernel/crash.h"
#include "kernel/module_name.h"
#include "kernel/power/power.h"

void HMX_log_line(u32 level, const char* file, u32 line, const char* format, ...) {
  if (KSQ_power_remote_state() != KSQ_POWER_ON) return;
  std::va_list arguments;
  va_start(arguments, format);
  ignore(_ksq_vsyslog(level | KSQ_SYSLOG_DO_NOT_WAIT, file, line, format, arguments));
  va_end(arguments);
}

IoStatus HMX_failure(IoStatus status, const char* file, u32 line) {
  HMX_os_log(kLogError, "[%s:%d] AssertMacros: %s error: %x", ModuleName(file).text, line, " ",
             static_cast<u32>(status));
  return status;
}

IoStatus HMX_log_rejected_request(const char* service, const char* what, u32 number, IoStatus status) {
  HMX_os_log(kLogError, "%s refuses %s %u: %x", service, what, number, static_cast<u32>(status));
  return status;
}

void HMX_assert_fail(u64 value, const char* file, u32 line) {
  KSQ_abort("[%s:%d]%s<%p> %#llx", ModuleName(file).text, line, " assert: ", __builtin_return_address(0),
            static_cast<unsigned long long>(value));
}
void HMX_assert_fail_str(const char* text, const char* file, u32 line) {
  KSQ_abort("[%s:%d]%s<%p> %s", ModuleName(file).text, line, " assert: ", __builtin_return_address(0),
            text ? text : "");
}
