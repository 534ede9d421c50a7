// The kit's log lines and assertions. Which kinds of lines are written, the host chooses.
#pragma once
#include <cstdarg>

#include "common/types.h"

enum KitLog : u32 {
  kLogLife = 0x02,  // of services and event sources
  kLogTree = 0x08,
  kLogErrors = 0x10,
  kLogStart = 0x20,
};
extern u32 zlk_log_mask;

// Adds "[ZLK]" in front. Nobody waits for a host that does not read its log, except to tell what he has asked for: the
// kinds that are off at first, and what he wants printed.
[[gnu::format(printf, 2, 3)]] void zlk_log(KitLog kind, const char* format, ...);
void zlk_vlog(KitLog kind, const char* format, std::va_list arguments);
[[gnu::format(printf, 1, 2)]] void zlk_print(const char* format, ...);  // as kLogStart
void zlk_log_error(const char* what, u32 status);  // of an operation that answers with the status

[[noreturn]] void ZLKPanic(const char* message);
[[noreturn, gnu::cold]] void zlk_assertion_failed(const char* file, u32 line, const char* condition,
                                                  const char* more = nullptr);

// Stops the image unless it holds. A text may say more: ZLK_ASSERT(copy, "parents", "detach").
#define ZLK_ASSERT(holds, condition, ...)                                             \
  do {                                                                                \
    if (!(holds)) [[unlikely]]                                                        \
      zlk_assertion_failed(__FILE__, __LINE__, condition __VA_OPT__(, ) __VA_ARGS__); \
  } while (false)

void ZLKHexDump(const void* bytes, std::size_t length, const char* prefix = nullptr);  // with kLogStart
