#include "host/display/burnin_host.h"

#include <algorithm>

namespace host {

using bic_protocol::Chunk;

CallStatus BurnInHost::retry_while_busy(const std::function<CallStatus()>& request) {
  constexpr int kMaxTries = 10'000;
  for (int i = 0; i < kMaxTries; ++i) {
    if (const CallStatus code = request(); code != CallStatus(GXV_BUSY)) return code;
    transport_.pause();
  }
  return GXV_BUSY;
}

bool BurnInHost::wait_until_idle() {
  return retry_while_busy([&]() -> CallStatus {
           bic_protocol::StatusReport status{};
           const CallStatus code =
               transport_.get(bic_protocol::kStatus, {}, {reinterpret_cast<u8*>(&status), sizeof status});
           return code == CallStatus() && status.state != bic_protocol::StatusReport::kIdle ? GXV_BUSY : code;
         }) == CallStatus();
}

BurnInHost::ReadResult BurnInHost::read(u32 type, u32 scale) {
  ReadResult result;
  Chunk record{};
  for (u64 chunk = 0; chunk == 0 || result.words.size() < record.total; ++chunk) {
    do {
      if (record.retry) transport_.pause();
      result.code = report(type, record, {chunk, scale, scale, record.transfer});
      if (result.code != CallStatus()) return result;
    } while (record.retry);
    const std::size_t count = std::min<std::size_t>(record.total - result.words.size(), Chunk::kWordCount);
    result.words.insert(result.words.end(), record.words.begin(), record.words.begin() + count);
  }
  return result;
}

CallStatus BurnInHost::write(u32 type, std::span<const u32> words, std::vector<u64> parameters) {
  const u32 total = static_cast<u32>(words.size());
  for (parameters[0] = 0; parameters[0] == 0 || !words.empty(); ++parameters[0]) {
    Chunk record{.total = total};
    const auto now = words.first(std::min<std::size_t>(words.size(), Chunk::kWordCount));
    std::ranges::copy(now, record.words.begin());
    words = words.subspan(now.size());
    const CallStatus code = retry_while_busy([&] {
      return transport_.set(type, parameters, {reinterpret_cast<u8*>(&record), sizeof record});
    });
    if (code != CallStatus()) return code;
  }
  return {};
}

CallStatus BurnInHost::send_history(std::span<const u32> words, u32 scale) {
  return write(bic_protocol::kHistory, words, {0, scale, scale});
}
CallStatus BurnInHost::send_compensation(std::span<const u32> words) {
  return write(bic_protocol::kCompensation, words, {0});
}

}  // namespace host
