#include <cstdarg>
#include <cstdio>
#include <string>

#include "kernel/assert.h"
#include "kernel/native/stopped.h"

void KSQ_abort(const char* format, ...) {
  char text[512];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  throw Stopped(text);
}

void _ksq_crashlog_fatal() { throw Stopped("fatal"); }

void _ksq_assertion_failed(const char*, u32, const char* condition) { throw Stopped(condition); }
void _ksq_assertion_failed(const char*, u32, const char* condition, u64 left, u64 right) {
  throw Stopped(std::string(condition) + ", " + std::to_string(left) + ", " + std::to_string(right));
}
