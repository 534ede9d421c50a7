#include "hub/framework/log.h"

#include "kernel/host/crashlog.h"
#include "kernel/module_name.h"

IoStatus HMX_failure(IoStatus status, const char* file, u32 line) {
  ignore(KSQ_syslog(kLogError, file, line, "[%s:%d] AssertMacros: %s error: %x", ModuleName(file).text, line,
                    " ", static_cast<u32>(status)));
  return status;
}

void HMX_assert_fail(u64 value, const char* file, u32 line) {
  KSQ_abort("[%s:%d]%s<%p> %#llx", ModuleName(file).text, line, " assert: ", __builtin_return_address(0),
            static_cast<unsigned long long>(value));
}
void HMX_assert_fail(const char* text, const char* file, u32 line) {
  KSQ_abort("[%s:%d]%s<%p> %s", ModuleName(file).text, line, " assert: ", __builtin_return_address(0),
            text ? text : "");
}
