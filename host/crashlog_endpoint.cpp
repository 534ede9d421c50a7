#include "host/crashlog_endpoint.h"

#include <algorithm>

#include "kernel/protocol/buffer_word.h"
#include "kernel/protocol/system_endpoints.h"

namespace host {

CrashLogEndpoint::CrashLogEndpoint(Mailbox& mailbox, SharedMemory& memory)
    : endpoint_(&mailbox[KSQ_EP_CRASHLOG]), memory_(memory) {
  register_handler(mailbox[KSQ_EP_CRASHLOG]);
  register_handler(mailbox[KSQ_EP_PEER_CRASHLOG]);
}

void CrashLogEndpoint::register_handler(Endpoint& endpoint) {
  endpoint.on_message([this, &endpoint](u64 word) {
    endpoint_ = &endpoint;
    receive(word);
  });
}

void CrashLogEndpoint::receive(u64 word) {
  const auto [address, size] = decode_buffer(word);
  if (!address) {
    if (const auto answer = memory_.allocate_on_request(word, allocated_)) endpoint_->send(*answer);
    buffer_ = allocated_;
    return;
  }
  const Buffer written = memory_.at(address, size);
  if (buffer_.address != address) buffer_ = written;
  read(written);
}

// The coprocessor sends the same word to offer an empty buffer and to announce a log in it. After a sleep it offers the
// buffer again, possibly with a log that the host has already read.
void CrashLogEndpoint::read(const Buffer& written) {
  auto log = read_crash_log(written.bytes);
  if (!log) return;
  const auto bytes =
      written.bytes.first(std::min<u64>(written.at<CrashLogHeader>().length, written.bytes.size()));
  if (std::ranges::equal(bytes, last_)) return;
  last_.assign(bytes.begin(), bytes.end());
  logs.push_back(std::move(*log));
  if (on_log) on_log(logs.back());
}

}  // namespace host
