// Common parts of the requests with which the host controls a chip directly.
#pragma once
#include <cstring>
#include <span>

#include "common/writer.h"
#include "kernel/scheduler/lock.h"
#include "sense/front_ends/read_back.h"
#include "sense/platform/comm_status.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_message.h"

constexpr u32 kRegistersPerPage = 256;  // number of registers on each page

constexpr IoStatus result_to_io_status(u32 result) { return result ? IoStatus::error : IoStatus::ok; }
constexpr IoStatus result_to_io_status(CommStatus status) { return !status ? IoStatus::error : IoStatus::ok; }

template <u32... pins>
IoStatus read_pin_levels(Writer& answer) {
  for (const u32 pin : {pins...}) {
    u8 level;
    if (always_on_pins.get_level(pin, &level) != KSQ_ST_OK) return IoStatus::error;
    answer.write(level);
  }
  return IoStatus::ok;
}

// Reads a register range and the values that follow it. Returns false if the lengths do not match.
template <typename Range, std::size_t max>
bool parse_register_values(std::span<const u8> data, Range& range, u16 (&values)[max]) {
  if (data.size() < sizeof range) return false;
  std::memcpy(&range, data.data(), sizeof range);
  const auto bytes = data.subspan(sizeof range);
  if (bytes.size() != range.count * sizeof(u16) || bytes.size() > sizeof values) return false;
  std::memcpy(values, bytes.data(), bytes.size());
  return true;
}

inline IoStatus answer_read_back_values(ReadBackBuffer& read_back, Writer& answer) {
  const auto words = read_back.pop_values();
  answer.write(words.data(), words.size_bytes());
  return IoStatus::ok;
}

// Called when the host begins to control a chip directly. An earlier host can have given up before it has sent its
// commands to the chip, or fetched the registers that it has read.
void discard_unfinished_requests(auto& front_end) {
  const LockGuard guard(front_end.batch.lock);
  front_end.batch.clear();
  front_end.read_back.pop_values();
}
