#include "kit/log.h"

#include <algorithm>
#include <cstdio>

#include "kernel/crash.h"
#include "kernel/host/syslog.h"
#include "kernel/module_name.h"

constinit u32 zlk_log_mask = kLogErrors | kLogInfo;

namespace {
constexpr u32 syslog_severity(KitLogKind kind) {
  switch (kind) {
    case kLogLifecycle: return 7;
    case kLogServiceTree: return 5;
    case kLogErrors: return 3;
    case kLogInfo: return 1;
  }
  return 7;
}

void write_line(u32 level, const char* format, std::va_list arguments) {
  char text[128];  // longer lines would be truncated in the log
  std::vsnprintf(text, sizeof text, format, arguments);
  ignore(KSQ_syslog(level, "ZLK", 0, "[ZLK]%s", text));
}
}  // namespace

void zlk_vlog(KitLogKind kind, const char* format, std::va_list arguments) {
  if (!(zlk_log_mask & kind)) return;
  const bool waits = kind == kLogLifecycle || kind == kLogServiceTree;
  write_line(syslog_severity(kind) | (waits ? 0 : KSQ_SYSLOG_DO_NOT_WAIT), format, arguments);
}

void zlk_log(KitLogKind kind, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  zlk_vlog(kind, format, arguments);
  va_end(arguments);
}

void zlk_print(const char* format, ...) {
  if (!(zlk_log_mask & kLogInfo)) return;
  std::va_list arguments;
  va_start(arguments, format);
  write_line(syslog_severity(kLogInfo), format, arguments);
  va_end(arguments);
}

void zlk_log_error(const char* what, u32 status) {
  zlk_log(kLogErrors, "AssertMacros: %s error: %#x", what, status);
}

void ZLKPanic(const char* message) { KSQ_abort("%s", message); }

void zlk_assertion_failed(const char* file, u32 line, const char* condition, const char* details) {
  const ModuleName module(file);
  if (details)
    KSQ_abort("ASSERT: %s:%d: [%s]\nASSERT: %s", module.text, static_cast<int>(line), condition, details);
  KSQ_abort("ASSERT: %s:%d: [%s]", module.text, static_cast<int>(line), condition);
}

void ZLKHexDump(const void* bytes, std::size_t length, const char* prefix) {
  constexpr std::size_t kColumns = 16;
  if (!(zlk_log_mask & kLogInfo)) return;
  const u8* const data = static_cast<const u8*>(bytes);
  for (std::size_t start = 0; start < length; start += kColumns) {
    const std::size_t count = std::min(length - start, kColumns);
    char line[96];
    char* to = line + std::snprintf(line, sizeof line, "%08x: ", static_cast<u32>(start));
    for (std::size_t i = 0; i < kColumns; ++i) {
      to += i < count ? std::sprintf(to, "%02x ", data[start + i]) : std::sprintf(to, "   ");
      if (i == 7) *to++ = ' ';
    }
    to += std::sprintf(to, " | ");
    for (std::size_t i = 0; i < count; ++i) {
      const u8 byte = data[start + i];
      *to++ = byte > 0x20 && byte < 0x7F ? static_cast<char>(byte) : '.';
      if (i == 7) *to++ = ' ';
    }
    *to = 0;
    zlk_log(kLogInfo, "%s%s%s", prefix ? prefix : "", prefix ? " " : "", line);
  }
}
