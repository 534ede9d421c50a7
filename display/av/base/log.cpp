#include "display/av/base/log.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "common/durations.h"
#include "display/platform/boot_args.h"
#include "kernel/host/syslog.h"
#include "kit/log.h"
#include "kit/objects/object.h"
#include "kit/work/time.h"

namespace {
constexpr struct {
  const char *key, *level, *mask;  // `level` and `mask` are names of boot arguments
  u32 default_mask;
} kLogSettings[] = {
    {"YOKAController", "av_controller_level", "av_controller_mask", 0x417},
    {"YOKADevice", "av_device_level", "av_device_mask", 0x1F},
    {"YOKAService", "av_service_level", "av_service_mask", 0x1F},
    {"YOKAInterface", "av_interface_level", "av_interface_mask", 0xF},
    {"YOKAVideoInterface", "av_video_interface_level", "av_video_interface_mask", 0xF},
    {"YOKAAudioInterface", "av_audio_interface_level", "av_audio_interface_mask", 0xF},
    {"YOKAAudioDriver", "av_audio_driver_level", "av_audio_driver_mask", 7},
    {"YOKAControlInterface", "av_control_interface_level", "av_control_interface_mask", 0x1D},
    {"YOKACECService", "av_cec_service_level", "av_cec_service_mask", 0x1D},
};

u64 last_time = 0;
u32 lines = 0;
}  // namespace

const char* key_of_log_settings(AVClass kind) { return kLogSettings[static_cast<u8>(kind)].key; }
u32 getLogLevel(AVClass kind) {
  return boot_arg(kLogSettings[static_cast<u8>(kind)].level, boot_arg("av_log_level", 0));
}
u32 getLogMask(AVClass kind) {
  const auto& settings = kLogSettings[static_cast<u8>(kind)];
  return getLogLevel(kind) == kAvDebug ? boot_arg(settings.mask, settings.default_mask) : 0;
}

Ref<ZLKDictionary> getLogSettings(const char* key) {
  constexpr u32 kLevels = 8;
  const auto* const found =
      std::ranges::find_if(kLogSettings, [key](const auto& its) { return !std::strcmp(its.key, key); });
  if (found == std::end(kLogSettings)) return nullptr;
  const u32 level = getLogLevel(static_cast<AVClass>(found - kLogSettings));
  const auto masks = ZLKArray::withCapacity(kLevels);
  for (u32 i = 0; i < kLevels; ++i)
    masks->setObject(ZLKNumber::withNumber(i == level ? boot_arg(found->mask, found->default_mask) : 0));
  auto settings = ZLKDictionary::create();
  settings->setObject("level", ZLKNumber::withNumber(level));
  settings->setObject("masks", masks);
  return settings;
}

void __PYXAVLogMessage(const ZLKObject* object, const char* function, const void* data, std::size_t length,
                       const char* format, ...) {
  constexpr std::size_t kPiece = 127;  // the longest text that the system log accepts in one call
  const u64 now = pyx_time_now_us();
  const u64 elapsed = now - __atomic_exchange_n(&last_time, now, __ATOMIC_RELAXED);

  char line[512];
  const auto seconds = static_cast<unsigned long long>(elapsed / kSecond),
             rest_of_second = static_cast<unsigned long long>(elapsed % kSecond);
  const int number = static_cast<int>(__atomic_add_fetch(&lines, 1, __ATOMIC_RELAXED));
  int used = object ? std::snprintf(line, sizeof line, "%06llu.%06llu PYXAV[%d] %s::%s ", seconds,
                                    rest_of_second, number, object->class_name(), function)
                    : std::snprintf(line, sizeof line, "%06llu.%06llu PYXAV[%d] %s ", seconds, rest_of_second,
                                    number, function);
  used = std::min<int>(used, sizeof line - 1);
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line + used, sizeof line - static_cast<std::size_t>(used), format, arguments);
  va_end(arguments);

  for (const char* rest = line; *rest; rest += std::min(std::strlen(rest), kPiece))
    ignore(KSQ_syslog(1 | KSQ_SYSLOG_DO_NOT_WAIT, "PYXAV", 0, "%.*s", static_cast<int>(kPiece), rest));
  if (data) ZLKHexDump(data, length, "");
}
