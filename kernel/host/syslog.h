// The system log. Each call writes one line into a ring that the host reads.
#pragma once
#include <cstdarg>

#include "kernel/status.h"

constexpr u32 KSQ_SYSLOG_DO_NOT_WAIT = 1u << 30;  // flag in `level`: drops the line if the ring is full
constexpr u32 kKernelLogLevel = 22;

// Writes a line. `level` contains the severity in bits 0-2 (0 writes a crash log and stops the image), the facility
// from bit 3 on, and optionally KSQ_SYSLOG_DO_NOT_WAIT.
[[gnu::format(printf, 4, 5)]] KSQ_status KSQ_syslog(u32 level, const char* file, u32 line, const char* format,
                                                    ...);
KSQ_status _ksq_vsyslog(u32 level, const char* file, u32 line, const char* format, std::va_list arguments);

// The image may change these settings before the platform starts.
struct SyslogSettings {
  u32 text_size = 80;  // a multiple of 4
  u32 local_entries = 8;
  u32 host_entries = 16;
  u32 shared_mode = 0;  // 1: the host reads the coprocessor's buffer; 0: the host provides a buffer
  void* preset_buffer = nullptr;
  u64 preset_size = 0;
};
extern SyslogSettings KSQ_syslog_settings;

struct KSQ_dev_handle;
extern KSQ_dev_handle& KSQ_dev_syslog_mbi;
enum : u32 { KSQ_SYSLOG_DRAIN = 22 };  // control selector: waits until the host has read all lines
