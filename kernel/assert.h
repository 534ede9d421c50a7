// Checks that stop the image through KSQ_abort.
//
// KSQ_ASSERT checks an invariant of the kernel, and only exists in the debug configuration. KSQ_CHECK guards against
// errors that can occur at run time, and exists in the debug and the release configuration. The crash log shows `text`
// as the condition that has failed. In the release configuration, only the backtrace shows which check has failed.
#pragma once
#include "kernel/crash.h"
#include "kernel/options.h"

// The compiler does not merge calls of this function, so that crash logs of release images show the line of the check.
[[noreturn, gnu::cold, clang::nomerge]] void _ksq_check_failed();
[[noreturn, gnu::cold]] void _ksq_assertion_failed(const char* file, u32 line, const char* condition);
[[noreturn, gnu::cold]] void _ksq_assertion_failed(const char* file, u32 line, const char* condition,
                                                   u64 left, u64 right);

#define KSQ_CHECK(condition, text, ...)                                             \
  do {                                                                              \
    if (!(condition)) [[unlikely]] {                                                \
      if constexpr (kDebug)                                                         \
        _ksq_assertion_failed(__FILE__, __LINE__, text __VA_OPT__(, ) __VA_ARGS__); \
      else                                                                          \
        _ksq_check_failed();                                                        \
    }                                                                               \
  } while (false)

#define KSQ_ASSERT(condition, text, ...)                                         \
  do {                                                                           \
    if constexpr (kDebug) KSQ_CHECK(condition, text __VA_OPT__(, ) __VA_ARGS__); \
  } while (false)

// Stops the image if `status` is an error. For calls that can only fail if the image itself is faulty.
inline void KSQ_require(KSQ_status status, const char* file = __builtin_FILE(), u32 line = __builtin_LINE()) {
  if (status == KSQ_ST_OK) [[likely]]
    return;
  if constexpr (kDebug)
    _ksq_assertion_failed(file, line, "status == KSQ_ST_OK", status, KSQ_ST_OK);
  else
    _ksq_check_failed();
}
