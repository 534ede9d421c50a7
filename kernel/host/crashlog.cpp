#include "kernel/host/crashlog.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "kernel/assert.h"
#include "kernel/core/context.h"
#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/host/crashlog_sections.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mc.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/scheduler/lock.h"

namespace {
struct SectionHandler {
  u32 tag;
  u32 flags;
  KSQ_crashlog_writer writer;
  void* context;
  SectionHandler* next;
};

constexpr u32 kMaxNestedCrashes = 5;  // after this many nested crashes, another one stops the image silently
constexpr u32 kMaxLoggedNestedCrashes = 3;

struct State {
  u32 depth = 0;  // number of nested crashes
  u8* buffer = nullptr;
  u64 size = 0;
  CrashReason primary, secondary;
  u32 written = 0;                 // size of header and sections in bytes
  SectionHandler* next = nullptr;  // the next section; a nested crash continues here
  bool truncated = false;
  void (*hook)(void*) = nullptr;
  void* hook_argument = nullptr;
  bool hook_called = false, completed = false;
  _ksq_lock lock;  // protects the list; a crash reads it without the lock
  SectionHandler* first = nullptr;
  SectionHandler** end = &first;
} state;

CrashLogHeader& header() { return *reinterpret_cast<CrashLogHeader*>(state.buffer); }

template <typename Change>
void modify_crash_kind(Change change) {
  CrashLogKind kind{header().kind};
  change(kind);
  header().kind = kind.word;
}

void call_platform_hook(u32 type) {
  if (!crash_stops_image(type) || !state.hook || state.hook_called) return;
  state.hook_called = true;
  state.hook(state.hook_argument);
}

// Adds a section after the existing ones. The room for the trailer always stays free.
bool write_section(const SectionHandler& handler) {
  constexpr u32 unit = CrashLogSection::kAlignment;
  const u64 end = state.size - sizeof(CrashLogHeader);
  if (state.written + sizeof(CrashLogSection) > end) return false;

  auto& section = *reinterpret_cast<CrashLogSection*>(state.buffer + state.written);
  u8* const data = reinterpret_cast<u8*>(&section + 1);
  const u32 capacity = (end - state.written) / unit * unit - sizeof section;
  u32 length = handler.writer(handler.context, data, capacity);
  if (length == 0) return true;
  if (length >= capacity) {
    state.truncated = true;
    length = capacity;
  }
  const u32 padded = (length + unit - 1) / unit * unit;
  std::memset(data + length, 0, padded - length);
  section.tag = handler.tag;
  section.flags = handler.flags;
  section.length = sizeof section + padded;
  state.written += section.length;
  header().length = state.written;
  return true;
}

void write_sections() {
  while (const SectionHandler* handler = state.next) {
    state.next = handler->next;  // before the call, so that a writer that crashes is not called again
    if (!write_section(*handler)) {
      state.truncated = true;
      return;
    }
  }
}

// Completes the log. Another crash can interrupt this at any time, and then repeats all steps.
void finish_log() {
  modify_crash_kind([](CrashLogKind& kind) {
    kind.being_written = 0;
    kind.truncated = state.truncated;
  });
  header().progress = 0;
  header().length = state.written + sizeof(CrashLogHeader);
  std::memcpy(state.buffer + state.written, &header(), sizeof(CrashLogHeader));
}

void write_log(u32 type) {
  CrashLogKind kind;
  kind.type = type;
  kind.being_written = 1;
  header() = {.magic = CrashLogHeader::kMagic,
              .version = CrashLogHeader::kVersion,
              .length = sizeof(CrashLogHeader),
              .kind = kind.word,
              .nested_pc = 0,
              .nested_type = 0,
              .progress = CrashLogHeader::kWritingInProgress};
  state.written = sizeof(CrashLogHeader);
  state.next = state.first;
  state.truncated = false;
  call_platform_hook(type);
  write_sections();
  finish_log();
  _ksq_crashlog_mbi_notify(state.buffer, header().length);
}

// Continues the log of an earlier crash if this crash occurred while a section of that log was written. The log goes on
// with the next section.
void continue_crash_log(u32 type, const _ksq_thread_context* frame) {
  modify_crash_kind([](CrashLogKind& kind) { kind.nested = 1; });
  if (state.depth == 2) {
    header().nested_type = type;
    header().nested_pc = frame ? frame->pc : 0;
  }
  write_sections();
  finish_log();
}

KSQ_status write_nested_crash(u32 type, _ksq_thread_context* frame, const char* message) {
  state.secondary = {type, frame, message, nullptr};
  if (!state.buffer) return KSQ_ST_OK;
  call_platform_hook(type);
  if (header().magic != CrashLogHeader::kMagic) return KSQ_ST_OK;
  if (state.depth <= kMaxLoggedNestedCrashes) continue_crash_log(type, frame);
  _ksq_crashlog_mbi_notify(state.buffer, state.size);  // lets the host read the incomplete log
  return KSQ_ST_OK;
}

KSQ_status write_first_crash(u32 type, _ksq_thread_context* frame, const char* message,
                             std::va_list* arguments) {
  state.primary = {type, frame, message, arguments};
  KSQ_status status = KSQ_ST_NO_DEVICE;
  if (state.buffer) {
    _ksq_mc_transient_begin();
    write_log(type);
    if (state.depth > 1) _ksq_arch_dead_loop();  // a nested crash in write_log() has finished the log
    _ksq_mc_transient_end();
    status = KSQ_ST_OK;
  } else {
    call_platform_hook(type);
  }
  if (!crash_stops_image(type)) state.depth = 0;
  state.primary.message = nullptr;
  state.primary.arguments = nullptr;
  return status;
}
}  // namespace

const CrashReason& _ksq_crash_reason() { return state.primary; }

KSQ_status _ksq_crashlog_write(u32 type, _ksq_thread_context* frame, const char* message,
                               std::va_list* arguments) {
  const InterruptGuard masked;
  if (state.depth >= kMaxNestedCrashes) _ksq_arch_dead_loop();
  KSQ_status status;
  run_on_handler_stack([&] {
    ++state.depth;
    status = state.depth == 1 ? write_first_crash(type, frame, message, arguments)
                              : write_nested_crash(type, frame, message);
  });
  if (crash_stops_image(type) && !std::exchange(state.completed, true)) KSQ_platform_crashlog_complete();
  return status;
}

[[gnu::weak]] u32 KSQ_platform_crashlog_complete() { return 0; }

KSQ_status _ksq_crashlog_set_buffer(void* buffer, u64 size) {
  if (!buffer && size) return KSQ_ST_INVALID;
  if (buffer && size < kMinCrashBufferSize) return KSQ_ST_TOO_SMALL;
  if (buffer) {
    const TransientWindow window;
    std::memset(buffer, kCrashBufferFillByte, size);
  }
  const InterruptGuard masked;
  state.buffer = static_cast<u8*>(buffer);
  state.size = size;
  return KSQ_ST_OK;
}

void _ksq_crashlog_clear() {
  if (state.depth || !state.buffer) return;
  const TransientWindow window;
  std::memset(state.buffer, 0, sizeof(CrashLogHeader));
  KSQ_cache_clean(state.buffer, sizeof(CrashLogHeader));
  state.primary = state.secondary = {};
  state.truncated = false;
}

void _ksq_crashlog_truncated() {
  if (state.depth) state.truncated = true;
}

void _ksq_crashlog_set_platform_hook(void (*hook)(void*), void* argument) {
  if (state.hook) return;
  state.hook_argument = argument;
  state.hook = hook;
}

u32 KSQ_crashlog_get_crashlog_type() {
  const u32 type = state.depth ? state.primary.type : 0;
  return type == kOtherException ? 0 : type;
}

_ksq_thread_context* crashlog_get_exception_frame(void*) {
  return state.depth ? state.primary.frame : nullptr;
}

namespace {
KSQ_status append(u32 tag, u32 flags, KSQ_crashlog_writer writer, void* context) {
  auto* handler = static_cast<SectionHandler*>(std::malloc(sizeof(SectionHandler)));
  if (!handler) return KSQ_ST_NO_MEMORY;
  *handler = {tag, flags, writer, context, nullptr};
  const LockGuard guard(state.lock);
  *state.end = handler;
  state.end = &handler->next;
  return KSQ_ST_OK;
}
}  // namespace

void KSQ_crashlog_init() {
  static bool done = false;
  if (done) return;
  done = true;
  KSQ_ASSERT(!state.first, "TAILQ_EMPTY(&mCrashlogState.logCallbacks)");
  for (const BuiltInSection& section : kBuiltInSections) {
    const KSQ_status status = append(section.tag, section.flags, section.writer, nullptr);
    KSQ_CHECK(status == KSQ_ST_OK, "KSQ_ST_OK == status");
  }
}

KSQ_status KSQ_crashlog_register_handler(u32 tag, u32 flags, KSQ_crashlog_writer writer, void* context) {
  if (!writer) return KSQ_ST_INVALID;
  KSQ_crashlog_init();
  return append(tag, flags, writer, context);
}

void _ksq_crashlog_unregister_handler(u32 tag, u32 flags, KSQ_crashlog_writer writer, void* context) {
  SectionHandler* found = nullptr;
  {
    const LockGuard guard(state.lock);
    for (SectionHandler** link = &state.first; *link; link = &(*link)->next) {
      SectionHandler* const at = *link;
      if (at->tag != tag || at->flags != flags || at->writer != writer || at->context != context) continue;
      const InterruptGuard masked;  // a crash in an interrupt handler reads the list without the lock
      *link = at->next;
      if (!at->next) state.end = link;
      found = at;
      break;
    }
  }
  std::free(found);
}

void _ksq_crashlog_message_log(u32 type) {
  ignore(_ksq_crashlog_write(type, nullptr, "Message Log", nullptr));
  if (type == KSQ_CRASH_MESSAGE_LOG_STOP) _ksq_stop(KSQ_STOP_FATAL);
}
