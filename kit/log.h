// Log messages and assertions of the kit. The host selects which kinds of messages are written.
#pragma once
#include <cstdarg>

#include "common/types.h"

enum KitLogKind : u32 {
  kLogLifecycle = 0x02,  // start and end of services and event sources
  kLogServiceTree = 0x08,
  kLogErrors = 0x10,
  kLogInfo = 0x20,
};
extern u32 zlk_log_mask;

// Adds "[ZLK]" at the beginning. If the log is full while the host is awake, messages of the kinds kLogLifecycle and
// kLogServiceTree and those of zlk_print() wait for space, so that the host receives all of them. Other messages are
// dropped. While the host sleeps, no message waits: the log stores up to KSQ_syslog_settings.local_entries - 1 messages
// for the host, and drops all later ones.
[[gnu::format(printf, 2, 3)]] void zlk_log(KitLogKind kind, const char* format, ...);
void zlk_vlog(KitLogKind kind, const char* format, std::va_list arguments);
[[gnu::format(printf, 1, 2)]] void zlk_print(const char* format, ...);  // writes lines of the kind kLogInfo
// Logs a failed operation that returned this status. By default, the operation has no name, only a space.
void zlk_log_error(const char* what = " ", u32 status = 0);

[[noreturn]] void ZLKPanic(const char* message);
[[noreturn, gnu::cold]] void zlk_assertion_failed(const char* file, u32 line, const char* condition,
                                                  const char* details = nullptr);

// Stops the image if the condition is false. Further arguments add details: ZLK_ASSERT(copy, "parents", "detach").
#define ZLK_ASSERT(condition, text, ...)                                         \
  do {                                                                           \
    if (!(condition)) [[unlikely]]                                               \
      zlk_assertion_failed(__FILE__, __LINE__, text __VA_OPT__(, ) __VA_ARGS__); \
  } while (false)

// Writes the bytes to the log as hexadecimal numbers, in lines of the kind kLogInfo.
void ZLKHexDump(const void* bytes, std::size_t length, const char* prefix = nullptr);
