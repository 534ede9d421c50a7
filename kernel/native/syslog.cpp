#include "kernel/native/syslog.h"

#include <cstdio>

#include "kernel/host/syslog.h"

std::vector<std::string> native_syslog;

KSQ_status KSQ_syslog(u32, const char*, u32, const char* format, ...) {
  char line[256];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  native_syslog.emplace_back(line);
  return KSQ_ST_OK;
}
