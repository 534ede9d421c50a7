#include "kernel/host/crashlog_sections.h"

#include <cstdio>

#include "common/writer.h"
#include "kernel/protocol/image_information.h"
#include "kernel/threads/backtrace.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"

const ImageInformation* _ksq_image_information = nullptr;

namespace {
// Marks the section as truncated. Returns 0, the size of an omitted section.
u32 omit_section() {
  _ksq_crashlog_truncated();
  return 0;
}

// Writes the text with its terminator, cut to the available room, and returns the number of bytes.
u32 write_text(u8* output, u32 capacity, const char* format, std::va_list arguments) {
  if (capacity == 0) return omit_section();
  const u32 length = std::vsnprintf(reinterpret_cast<char*>(output), capacity, format, arguments);
  if (length < capacity) return length + 1;
  _ksq_crashlog_truncated();
  return capacity;
}

[[gnu::format(printf, 3, 4)]] u32 write_text(u8* output, u32 capacity, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const u32 used = write_text(output, capacity, format, arguments);
  va_end(arguments);
  return used;
}

u32 write_message(void*, u8* output, u32 capacity) {
  const CrashReason& reason = _ksq_crash_reason();
  if (!reason.message || !*reason.message) return 0;
  Writer writer({output, capacity});
  if (!writer.write(u32{1})) return omit_section();
  u8* const text = writer.free_space().data();
  if (!reason.arguments) return writer.used() + write_text(text, writer.remaining(), "%s", reason.message);
  std::va_list arguments;
  va_copy(arguments, *reason.arguments);
  const u32 used = write_text(text, writer.remaining(), reason.message, arguments);
  va_end(arguments);
  return writer.used() + used;
}

u32 write_version(void*, u8* output, u32 capacity) {
  if (!_ksq_image_information) return 0;
  Writer writer({output, capacity});
  if (!writer.write(_ksq_image_information->uuid)) return omit_section();
  const auto text = [](u64 address) { return reinterpret_cast<const char*>(address); };
  return writer.used() + write_text(writer.free_space().data(), writer.remaining(), "Kessa: %s - Client: %s",
                                    text(_ksq_image_information->kernel_version_text_64),
                                    text(_ksq_image_information->client_version_text_64));
}

u32 write_time(void*, u8* output, u32 capacity) {
  Writer writer({output, capacity});
  if (!writer.write(_ksq_timebase_now())) _ksq_crashlog_truncated();
  return writer.used();
}

u32 write_registers(void*, u8* output, u32 capacity) {
  const CrashReason& reason = _ksq_crash_reason();
  if (!reason.frame) return 0;
  Writer writer({output, capacity});
  const bool fits = writer.write(CrashRegisters{reason.type, sizeof *reason.frame}) &&
                    writer.write_as_much_as_fits(reason.frame, sizeof *reason.frame);
  if (!fits) _ksq_crashlog_truncated();
  return writer.used();
}

bool crashed_in_handler(const _ksq_thread_context* frame) {
  constexpr u64 kOwnStackPointer = 1, kExceptionLevel = 0xC;
  return frame && frame->status & kOwnStackPointer && frame->status & kExceptionLevel;
}

u32 write_call_stack(void*, u8* output, u32 capacity) {
  const _ksq_thread_context* const frame = _ksq_crash_reason().frame;
  const _ksq_thread* const thread = _ksq_current_threads[0];
  const bool is_thread = thread != KSQ_THREAD_NONE && thread != KSQ_THREAD_INIT_THREAD;
  Writer writer({output, capacity});
  const bool fits =
      writer.write(CrashCallStack{.thread = is_thread ? thread->id : CrashCallStack::kNoThread,
                                  .flags = crashed_in_handler(frame) ? CrashCallStack::kHandlerCrashFlags
                                                                     : CrashCallStack::kThreadCrashFlags});
  if (!fits) return omit_section();
  u32 count = 0;
  const u32 max_calls = writer.remaining() / sizeof(u64);
  ignore(_ksq_arch_backtrace(frame, reinterpret_cast<u64*>(writer.free_space().data()), max_calls, &count));
  return writer.used() + count * sizeof(u64);
}
}  // namespace

const BuiltInSection kBuiltInSections[5] = {
    {kCrashMessage, 0x101, write_message},
    {kCrashVersion, 0x200, write_version},
    {kCrashTime, 0x100, write_time},
    {kCrashRegisters, 0x400, write_registers},
    {kCrashCallStack, 0x400, write_call_stack},
};
