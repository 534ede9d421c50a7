#include "kernel/host/syslog.h"

#include "kernel/core/interrupts.h"
#include "kernel/crash.h"
#include "kernel/host/dev_syslog_mbi.h"
#include "kernel/threads/thread.h"

namespace {
bool logging_outside_threads = false;

// Writing a log line may cause further log lines. Such nested lines are dropped.
class RecursionGuard {
 public:
  RecursionGuard() : is_logging_(flag()), entered_(!is_logging_) { is_logging_ = true; }
  ~RecursionGuard() {
    if (entered_) is_logging_ = false;
  }
  RecursionGuard(const RecursionGuard&) = delete;

  bool entered() const { return entered_; }

 private:
  static bool& flag() {
    _ksq_thread* const thread = _ksq_current_threads[0];
    const bool in_thread = KSQ_arch_in_thread_context() && thread != KSQ_THREAD_INIT_THREAD;
    return in_thread ? thread->is_logging : logging_outside_threads;
  }

  bool& is_logging_;
  const bool entered_;
};

KSQ_status write(const SyslogLine& line) {
  if (SyslogLevel{line.level}.severity == 0) _ksq_vabort(line.text, line.arguments);
  const RecursionGuard guard;
  return guard.entered() ? _ksq_syslog_write(&line) : KSQ_ST_BUSY;
}
}  // namespace

KSQ_status _ksq_vsyslog(u32 level, const char* file, u32 line, const char* format, std::va_list arguments) {
  std::va_list copy;
  va_copy(copy, arguments);
  const KSQ_status status = write({level, file, line, format, &copy});
  va_end(copy);
  return status;
}

KSQ_status KSQ_syslog(u32 level, const char* file, u32 line, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const KSQ_status status = write({level, file, line, format, &arguments});
  va_end(arguments);
  return status;
}
