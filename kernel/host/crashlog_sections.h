// The first sections of every crash log.
#pragma once
#include <span>

#include "kernel/host/crashlog.h"

struct CrashReason {
  u32 type = 0;
  _ksq_thread_context* frame = nullptr;
  const char* message = nullptr;
  std::va_list* arguments = nullptr;
};
const CrashReason& _ksq_crash_reason();  // the reason for the crash log being written

struct BuiltInSection {
  u32 tag;
  u32 flags;
  KSQ_crashlog_writer writer;
};
extern const BuiltInSection kBuiltInSections[5];

// The image's identity, which the start-up code determines.
struct ImageInformation;
extern const ImageInformation* _ksq_image_information;
