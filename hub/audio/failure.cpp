#include "hub/audio/failure.h"

#include "hub/framework/log.h"

namespace {
// Formats of the logged lines. Parameters: text, function, line, status
constexpr const char* kNodeLogFormats[] = {
    "exp \"%s\" fail, %s(), ln %d, stat %#x",
    "cond \"%s\" fail, %s() ln %d, stat %#x",
    "ptr \"%s\" is null, cant cont, %s(), ln %d, stat %#x",
};
constexpr const char* kDriverLogFormats[] = {
    "expression \"%s\" failed, %s(), line %d, status: 0x%x",
    "condition \"%s\" failed, %s() line %d, status: 0x%x",
    "pointer \"%s\" is null, cannot continue, %s(), line %d, status: 0x%x",
};

IoStatus log_failure(const char* format, const char* text, IoStatus status, const char* function, int line,
                     const char* file) {
  if (status != IoStatus::ok)
    HMX_log_line(kLogAudioError, file, static_cast<u32>(line), format, text, function, line,
                 static_cast<u32>(status));
  return status;
}
}  // namespace

IoStatus log_node_failure(FailureKind kind, const char* text, IoStatus status, const char* function, int line,
                          const char* file) {
  return log_failure(kNodeLogFormats[static_cast<u8>(kind)], text, status, function, line, file);
}
IoStatus log_node_failure(IoStatus status, const char* function, int line, const char* file) {
  if (status != IoStatus::ok)
    HMX_log_line(kLogAudioError, file, static_cast<u32>(line), "fail, stat %#x, %s(), ln %d",
                 static_cast<u32>(status), function, line);
  return status;
}
IoStatus log_driver_failure(FailureKind kind, const char* text, IoStatus status, const char* function,
                            int line, const char* file) {
  return log_failure(kDriverLogFormats[static_cast<u8>(kind)], text, status, function, line, file);
}
IoStatus log_driver_failure(IoStatus status, const char* function, int line, const char* file) {
  if (status != IoStatus::ok)
    HMX_log_line(kLogAudioError, file, static_cast<u32>(line),
                 "failed, status: 0x%x, %s(), line %d: ", static_cast<u32>(status), function, line);
  return status;
}
IoStatus log_kernel_failure(const char* call, KSQ_status status, IoStatus failure, const char* function,
                            int line, const char* file) {
  if (status == KSQ_ST_OK) return IoStatus::ok;
  HMX_log_line(kLogAudioError, file, static_cast<u32>(line),
               "Kessa expression failed status: 0x%x, %s() line %d \"%s\"", static_cast<u32>(status),
               function, line, call);
  return failure;
}
