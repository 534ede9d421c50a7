// Simulates the host's tasks in burn-in compensation. The host stores the history of the subpixels' wear while the
// firmware does not run, and can read and provide the compensation.
//
//   driver.burn_in.send_history({});                           // a new panel
//   const auto history = driver.burn_in.read_history().words;  // for the next start
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "display/burnin/protocol.h"
#include "display/protocol/status.h"

namespace host {

class BurnInHost {
 public:
  struct Transport {  // functions that transfer records to and from the firmware
    using Transfer =
        std::function<CallStatus(u32 type, std::span<const u64> parameters, std::span<u8> record)>;
    Transfer get, set;
    std::function<void()> pause;  // called before a request is repeated
  };
  explicit BurnInHost(Transport transport) : transport_(std::move(transport)) {}

  struct ReadResult {
    CallStatus code;
    std::vector<u32> words{};
  };
  CallStatus send_history(std::span<const u32> words, u32 scale = 1);
  ReadResult read_history(u32 scale = 1) { return read(bic_protocol::kHistory, scale); }
  CallStatus send_compensation(std::span<const u32> words);
  ReadResult read_compensation(u32 scale = 1) { return read(bic_protocol::kCompensation, scale); }

  bool wait_until_idle();  // returns false if the firmware stays busy

  // Reads a record. Repeats the request until the record is available.
  template <typename Record>
  CallStatus report(u32 type, Record& record, std::vector<u64> parameters = {}) {
    return retry_while_busy([&] {
      return transport_.get(type, parameters, {reinterpret_cast<u8*>(&record), sizeof record});
    });
  }

 private:
  ReadResult read(u32 type, u32 scale);
  CallStatus write(u32 type, std::span<const u32> words, std::vector<u64> parameters);
  CallStatus retry_while_busy(const std::function<CallStatus()>& request);

  Transport transport_;
};

}  // namespace host
