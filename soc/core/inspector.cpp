#include "soc/core/inspector.h"

#include <cstring>

#include "common/fields.h"
#include "soc/core/hex.h"

namespace soc {
namespace {

constexpr u64 kPageSize = 4096, kInstructionSize = 4;
constexpr std::size_t kMaxBacktraceLength = 32;

union TranslationResult {
  u64 word = 0;
  Bit64<0> failed;
  Field64<12, 47> page;
};

}  // namespace

void CoreInspector::request_core_state(u64 address) {
  monitor_.lookup_address = address;
  monitor_.request = Request::report_state;
  emulator_.run();
  monitor_.request = Request::none;
}

u64 CoreInspector::pc() {
  request_core_state(0);
  return monitor_.pc;
}

std::span<std::byte> CoreInspector::at(u64 address) {
  request_core_state(address);
  const TranslationResult translation{monitor_.lookup_result};
  if (translation.failed) return {};
  const u64 offset = address % kPageSize;
  const u64 physical = translation.page * kPageSize + offset;
  return cache_ ? cache_->bytes_seen_by_core(physical, kPageSize - offset)
                : memory_.find(physical, kPageSize - offset);
}

std::vector<u64> CoreInspector::backtrace() {
  std::vector<u64> chain = {pc()};
  u64 frame[2] = {monitor_.registers[29], 0};  // address of the caller's frame, and return address
  while (chain.size() < kMaxBacktraceLength && frame[0] % 8 == 0) {
    const std::span<std::byte> memory = at(frame[0]);
    if (memory.size() < sizeof frame) break;
    std::memcpy(frame, memory.data(), sizeof frame);
    if (!frame[1]) break;  // a thread's first function has no caller
    // Not the return address itself: after a call that never returns, it may belong to the next function.
    chain.push_back(frame[1] - kInstructionSize);
  }
  return chain;
}

std::string CoreInspector::describe() {
  std::string text;
  for (const u64 address : backtrace())
    text += "  " + hex(address) + (name_of ? " " + name_of(address) : "") + "\n";
  return text + "  lr " + hex(monitor_.registers[30]) + ", status " + hex(monitor_.status) + ", ESR " +
         hex(monitor_.esr) + ", ELR " + hex(monitor_.elr) + ", FAR " + hex(monitor_.far);
}

}  // namespace soc
