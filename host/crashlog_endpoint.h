// The crash-log endpoint: provides memory where the coprocessor wants some, collects the logs it writes and asks for
// more.
#pragma once
#include "host/crashlog.h"
#include "host/mailbox.h"
#include "host/shared_memory.h"

namespace host {

class CrashLogs {
 public:
  // A coprocessor whose host is another coprocessor uses an endpoint of its own for it.
  CrashLogs(Mailbox& mailbox, SharedMemory& memory);

  std::vector<CrashLog> logs;
  std::function<void(const CrashLog&)> on_log;

  void request() { endpoint_->send(KSQ_CRASH_MESSAGE_LOG); }
  void request_and_stop() { endpoint_->send(KSQ_CRASH_MESSAGE_LOG_STOP); }
  void clear() { endpoint_->send(kClearCrashLog); }  // the coprocessor forgets the log it has written

  const Buffer& buffer() const { return buffer_; }  // where the coprocessor writes

 private:
  void serve(Endpoint& endpoint);
  void receive(u64 word);
  void read(const Buffer& written);

  Endpoint* endpoint_;  // the one that the coprocessor uses
  SharedMemory& memory_;
  Buffer buffer_, loan_;
  std::vector<std::byte> last_;
};

}  // namespace host
