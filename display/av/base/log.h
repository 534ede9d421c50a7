// Log messages of the services of a link. For each class of services, boot arguments set a level and, for the highest
// level, a mask of subjects: "av_device_level=7 av_device_mask=0x9".
#pragma once
#include "kit/objects/collections.h"

enum class AVClass : u8 {
  controller,
  device,
  service,
  interface,
  video_interface,
  audio_interface,
  audio_driver,
  control_interface,
  control_service,
};
enum AVLogLevel : u32 { kAvError = 3, kAvWarning = 4, kAvNotice = 5, kAvInfo = 6, kAvDebug = 7 };
enum AVLogSubject : u32 {
  kAvLinks = 0,
  kAvLifecycle = 3,
  kAvSetters = 5,
  kAvSinkElements = 6,
  kAvLinkUpdates = 7
};

u32 getLogLevel(AVClass kind);
u32 getLogMask(AVClass kind);
const char* key_of_log_settings(AVClass kind);
// Returns the log settings of a class of services: {"level": number, "masks": one mask for each level}. Only the mask
// of the current level can differ from 0.
Ref<ZLKDictionary> getLogSettings(const char* key);  // null if the class is unknown

class AVLogSettings {
 public:
  void read(AVClass kind) {
    level_ = getLogLevel(kind);
    mask_ = getLogMask(kind);
  }
  bool is_enabled(u32 level) const { return level_ >= level; }
  bool logs_details(AVLogSubject subject) const { return level_ >= kAvDebug && mask_ >> subject & 1; }

 private:
  u32 level_ = 0, mask_ = 0;
};

// Logs a line. It begins with the time since the previous line, a line number, and the object that logs the message.
// `data` is optional and follows as a hex dump.
[[gnu::format(printf, 5, 6)]] void __PYXAVLogMessage(const ZLKObject* object, const char* function,
                                                     const void* data, std::size_t length, const char* format,
                                                     ...);

// Log a message from a member of a class that has `AVLogSettings log_`.
#define AV_LOG(level, function, ...) \
  (log_.is_enabled(level) ? __PYXAVLogMessage(this, function, nullptr, 0, __VA_ARGS__) : void())
#define AV_DETAIL(subject, function, ...) \
  (log_.logs_details(subject) ? __PYXAVLogMessage(this, function, nullptr, 0, __VA_ARGS__) : void())

// Logs a message from code that is not a service itself.
#define AV_LOG_FOR(kind, level, function, ...) \
  (getLogLevel(kind) >= level ? __PYXAVLogMessage(nullptr, function, nullptr, 0, __VA_ARGS__) : void())
