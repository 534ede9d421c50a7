#include "display/av/base/log.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "display/main/boot_args.h"
#include "kernel/host/syslog.h"
#include "kit/log.h"
#include "kit/objects/object.h"
#include "kit/work/time.h"

namespace {
struct ClassSettings {
  const char *level, *mask;  // boot arguments
  u32 usual_mask;
};
constexpr ClassSettings kSettings[] = {
    {"av_controller_level", "av_controller_mask", 0x417},
    {"av_device_level", "av_device_mask", 0x1F},
    {"av_service_level", "av_service_mask", 0x1F},
    {"av_interface_level", "av_interface_mask", 0xF},
    {"av_video_interface_level", "av_video_interface_mask", 0xF},
    {"av_audio_interface_level", "av_audio_interface_mask", 0xF},
};

u64 last_time = 0;
u32 lines = 0;
}  // namespace

u32 getLogLevel(AVClass kind) {
  return boot_arg(kSettings[static_cast<u8>(kind)].level, boot_arg("av_log_level", 0));
}
u32 getLogMask(AVClass kind) {
  const ClassSettings& settings = kSettings[static_cast<u8>(kind)];
  return getLogLevel(kind) == kAvDetails ? boot_arg(settings.mask, settings.usual_mask) : 0;
}

void __PYXAVLogMessage(const ZLKObject* object, const char* function, const void* data, std::size_t length,
                       const char* format, ...) {
  constexpr u64 kSecond = 1'000'000;
  constexpr std::size_t kPiece = 127;  // what the system log takes at once
  const u64 now = pyx_time_now_us();
  const u64 elapsed = now - __atomic_exchange_n(&last_time, now, __ATOMIC_RELAXED);

  char line[512];
  int used = std::snprintf(line, sizeof line, "%06llu.%06llu PYXAV[%u] %s%s%s ",
                           static_cast<unsigned long long>(elapsed / kSecond),
                           static_cast<unsigned long long>(elapsed % kSecond),
                           __atomic_add_fetch(&lines, 1, __ATOMIC_RELAXED),
                           object ? object->class_name() : "", object ? "::" : "", function);
  used = std::min<int>(used, sizeof line - 1);
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line + used, sizeof line - static_cast<std::size_t>(used), format, arguments);
  va_end(arguments);

  for (const char* rest = line; *rest; rest += std::min(std::strlen(rest), kPiece))
    ignore(KSQ_syslog(1 | KSQ_SYSLOG_DO_NOT_WAIT, "PYXAV", 0, "%.*s", static_cast<int>(kPiece), rest));
  if (data) ZLKHexDump(data, length, "");
}
