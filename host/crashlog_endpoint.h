// The crash-log endpoint: provides memory if the coprocessor asks for it, collects the logs that it writes, and
// requests logs.
#pragma once
#include "host/crashlog.h"
#include "host/mailbox.h"
#include "host/shared_memory.h"

namespace host {

class CrashLogEndpoint {
 public:
  // Serves both endpoints for crash logs: KSQ_EP_CRASHLOG, and KSQ_EP_PEER_CRASHLOG for coprocessors whose host is
  // another coprocessor.
  CrashLogEndpoint(Mailbox& mailbox, SharedMemory& memory);

  std::vector<CrashLog> logs;
  std::function<void(const CrashLog&)> on_log;

  void request() { endpoint_->send(KSQ_CRASH_MESSAGE_LOG); }
  void request_log_and_stop_image() { endpoint_->send(KSQ_CRASH_MESSAGE_LOG_STOP); }
  void clear() { endpoint_->send(kClearCrashLogMessage); }  // discards the last log in the coprocessor

  const Buffer& buffer() const { return buffer_; }  // the buffer that the coprocessor writes to

 private:
  void register_handler(Endpoint& endpoint);
  void receive(u64 word);
  void read(const Buffer& written);

  Endpoint* endpoint_;  // the endpoint that the coprocessor used last
  SharedMemory& memory_;
  Buffer buffer_, allocated_;
  std::vector<std::byte> last_;
};

}  // namespace host
