#pragma once
#include "common/io_status.h"
#include "display/av/base/log.h"

// Logs a failed operation of the link, and returns its status.
inline IoStatus report(const char* operation, IoStatus status, const char* function = __builtin_FUNCTION()) {
  if (status != IoStatus::ok)
    AV_LOG_FOR(AVClass::controller, kAvError, function, "%s error = 0x%x", operation,
               static_cast<u32>(status));
  return status;
}
