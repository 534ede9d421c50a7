// In unit tests there is no log, and assertions throw exceptions.
#include "kit/log.h"

#include <string>

#include "kernel/native/stopped.h"

constinit u32 zlk_log_mask = 0;

void zlk_log(KitLogKind, const char*, ...) {}
void zlk_vlog(KitLogKind, const char*, std::va_list) {}
void zlk_print(const char*, ...) {}
void zlk_log_error(const char*, u32) {}
void ZLKHexDump(const void*, std::size_t, const char*) {}
void ZLKPanic(const char* message) { throw Stopped(message); }
void zlk_assertion_failed(const char*, u32, const char* condition, const char*) { throw Stopped(condition); }
