// The reports of a device that the host may ask for or set, written down as a table: a row for each report, with what a
// GET reads and what a SET writes. Lengths follow from the types.
//
//   constexpr HidRequest kRows[] = {
//       {0x05, reads(mask), writes(mask, 0x0FFF'FFFF)},      // a variable, and its largest value
//       {0x21, reads(enables), writes_each(enables, 1)},     // the first bytes of it; wrong ones are left out
//       {0x68, reads(counters), clears<reset_counters>()},
//       {0x94, reads<latencies>()},                          // Latencies latencies();
//       {0x9A, {}, writes<replay>(), while_idle},            // IoStatus replay(std::span<const u8> data);
//       {0xC0, reads<levels>(), writes<override_levels>()},  // IoStatus override_levels(const Override&);
//       lacks(0x30),                                         // a report of the table behind this one
//   };
//   constexpr HidRequests kRequests{kRows, &kCommonRequests};
//
// A table may go on with another one. Its own rows come first, so that a device model's table holds only what sets it
// apart. Requests that no row answers go to `otherwise`, if there is one.
#pragma once
#include <span>

#include "common/writer.h"
#include "sense/platform/interfaces/hid_message.h"

struct HidReader {
  IoStatus (*run)(const HidReader& self, Writer& answer) = nullptr;
  const void* place = nullptr;
  u16 size = 0;
  bool refuses_data = false;  // a request for it is the report's number alone
};

struct HidWriter {
  IoStatus (*run)(const HidWriter& self, std::span<const u8> data) = nullptr;
  void* place = nullptr;
  u16 least = 0, most = 0;             // bytes of data
  u32 largest = 0;                     // value
  IoStatus refusal = IoStatus::error;  // of a larger one
};

// An answer without data is the report's number alone, or as long as its request. One that says no may also be as long as
// one that says yes.
enum HidLength : u8 {
  kShortAnswers,
  kSetKeepsLength,
  kMisfitKeepsLength,      // a SET of a wrong length
  kRefusedSetKeepsLength,  // an accepted one does not
  kAllKeepLength,
  kRefusalsKeepLength
};

struct HidRequest {
  u8 id;
  HidReader get = {};
  HidWriter set = {};
  IoStatus (*may_set)() = nullptr;  // when it is not always allowed
  HidLength length = kShortAnswers;
  bool is_missing = false;
};
constexpr HidRequest lacks(u8 id) { return {.id = id, .is_missing = true}; }

struct HidRequests {
  std::span<const HidRequest> rows;
  const HidRequests* rest = nullptr;
  u32 (*otherwise)(std::span<u8> message,
                   u32 length) = nullptr;  // answers in its place, as answer_hid_request()

  const HidRequest* find(u8 id) const;
};

// Answers a message in its place. The result is the answer's length.
u32 answer_hid_request(const HidRequests& requests, std::span<u8> message, u32 length);
void answer_hid_request(const HidRequests& requests, hid_msg* message);
void answer_hid_request(HidRequest request, hid_msg* message);  // under whatever number

template <typename T>
constexpr HidReader reads(const T& variable) {
  return {[](const HidReader& self, Writer& answer) {
            return answer.write(self.place, self.size) ? IoStatus::ok : IoStatus::error;
          },
          &variable, sizeof(T)};
}
template <auto function>
constexpr HidReader reads() {
  return {[](const HidReader&, Writer& answer) {
    if constexpr (requires { function(answer); })
      return function(answer);
    else
      return answer.write(function()) ? IoStatus::ok : IoStatus::error;
  }};
}

constexpr HidReader alone(HidReader reader) {
  reader.refuses_data = true;
  return reader;
}

template <typename T>
constexpr HidWriter writes(T& variable) {
  return {[](const HidWriter& self, std::span<const u8> data) {
            std::memcpy(self.place, data.data(), data.size());
            return IoStatus::ok;
          },
          &variable, sizeof(T), sizeof(T)};
}
template <typename T>
constexpr HidWriter writes(T& variable, u32 largest, IoStatus refusal = IoStatus::error) {
  static_assert(sizeof(T) <= sizeof(u32));
  return {[](const HidWriter& self, std::span<const u8> data) {
            u32 value = 0;
            std::memcpy(&value, data.data(), sizeof(T));
            if (value > self.largest) return self.refusal;
            std::memcpy(self.place, &value, sizeof(T));
            return IoStatus::ok;
          },
          &variable,
          sizeof(T),
          sizeof(T),
          largest,
          refusal};
}
IoStatus write_each(u8* bytes, std::span<const u8> data, auto largest) {
  IoStatus status = IoStatus::ok;
  for (std::size_t i = 0; i < data.size(); ++i) {
    if (data[i] <= largest(i))
      bytes[i] = data[i];
    else
      status = IoStatus::error;
  }
  return status;
}
template <std::size_t n>
constexpr HidWriter writes_each(u8 (&bytes)[n], u8 largest) {
  return {[](const HidWriter& self, std::span<const u8> data) {
            return write_each(static_cast<u8*>(self.place), data, [&](std::size_t) { return self.largest; });
          },
          bytes, 1, n, largest};
}
template <const auto& limits, std::size_t n>  // one for each byte
constexpr HidWriter writes_each(u8 (&bytes)[n]) {
  static_assert(std::size(limits) == n);
  return {[](const HidWriter& self, std::span<const u8> data) {
            return write_each(static_cast<u8*>(self.place), data, [](std::size_t i) { return limits[i]; });
          },
          bytes, 1, n};
}
// Bytes that lie apart, as one report. A SET may bring the first ones only.
struct HidByte {
  u8* place;
  u8 largest = 1;
};
template <const auto& bytes>
constexpr HidReader reads_bytes() {
  return {[](const HidReader&, Writer& answer) {
    for (const HidByte& byte : bytes) answer.write(*byte.place);
    return IoStatus::ok;
  }};
}
template <const auto& bytes>
constexpr HidWriter writes_bytes() {
  return {[](const HidWriter&, std::span<const u8> data) {
            IoStatus status = IoStatus::ok;
            for (std::size_t i = 0; i < data.size(); ++i) {
              if (data[i] <= bytes[i].largest)
                *bytes[i].place = data[i];
              else
                status = IoStatus::error;
            }
            return status;
          },
          nullptr, 1, std::size(bytes)};
}
template <auto function, typename T>
constexpr HidWriter writer_of(IoStatus (*)(const T&)) {
  return {[](const HidWriter&, std::span<const u8> data) {
            T value;
            std::memcpy(&value, data.data(), sizeof value);
            return function(value);
          },
          nullptr, sizeof(T), sizeof(T)};
}
template <auto function>
constexpr HidWriter writer_of(IoStatus (*)(std::span<const u8>)) {
  return {[](const HidWriter&, std::span<const u8> data) { return function(data); }, nullptr, 0, 0xFFFF};
}
template <auto function>
constexpr HidWriter writes() {
  return writer_of<function>(+function);
}

// A SET with this byte clears what a GET reads.
constexpr u8 kClear = 0xAA;
template <auto clear>
IoStatus clear_if_confirmed(const u8& confirmation) {
  if (confirmation != kClear) return IoStatus::bad_argument;
  clear();
  return IoStatus::ok;
}
template <auto clear>
constexpr HidWriter clears() {
  return writes<clear_if_confirmed<clear>>();
}
