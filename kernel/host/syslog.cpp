#include "kernel/host/syslog.h"

#include "kernel/exceptions/interrupts.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/dev_syslog_mbi.h"
#include "kernel/threads/c11.h"

namespace {
// Writing a log line may itself want to log. A line from within a line is dropped.
tss_t guard_key;
bool has_guard_key = false;
bool logging_outside_threads = false;

class RecursionGuard {
 public:
  RecursionGuard() : in_thread_(KSQ_arch_in_thread_context() && has_guard_key), entered_(!is_set()) {
    if (entered_) set(true);
  }
  ~RecursionGuard() {
    if (entered_) set(false);
  }
  RecursionGuard(const RecursionGuard&) = delete;
  bool entered() const { return entered_; }

 private:
  bool is_set() const { return in_thread_ ? tss_get(guard_key) != nullptr : logging_outside_threads; }
  void set(bool on) {
    if (in_thread_)
      ignore(tss_set(guard_key, on ? &guard_key : nullptr));
    else
      logging_outside_threads = on;
  }
  bool in_thread_, entered_;
};

KSQ_status write_once(const SyslogLine& line) {
  const RecursionGuard guard;
  return guard.entered() ? _ksq_syslog_write(&line) : KSQ_ST_BUSY;
}
}  // namespace

void _ksq_syslog_init_guard() { has_guard_key = has_guard_key || tss_create(&guard_key) == thrd_success; }

KSQ_status _ksq_vsyslog(u32 level, const char* file, u32 line, const char* format, std::va_list arguments) {
  std::va_list copy;
  va_copy(copy, arguments);
  if (SyslogLevel{level}.severity == 0) _ksq_vabort(format, &copy);
  const KSQ_status status = write_once({level, file, line, format, &copy});
  va_end(copy);
  return status;
}

KSQ_status KSQ_syslog(u32 level, const char* file, u32 line, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const KSQ_status status = _ksq_vsyslog(level, file, line, format, arguments);
  va_end(arguments);
  return status;
}
