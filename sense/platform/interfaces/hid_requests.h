// The reports that the host can read or set, as a table. Each row lists what a GET reads and what a SET writes. Lengths
// are derived from the types.
//
//   constexpr HidRequest kRequestTable[] = {
//       {0x05, reads(mask), writes(mask, 0x0FFF'FFFF)},      // a variable and its largest value
//       {0x21, reads(enables), writes_each(enables, 1)},     // an array of bytes up to 1; a SET may omit the last ones
//       {0x68, reads(counters), clears<reset_counters>()},
//       {0x94, reads<latencies>()},                          // Latencies latencies();
//       {0x9A, {}, writes<replay>(), while_idle},            // IoStatus replay(std::span<const u8> data);
//       {0xC0, reads<levels>(), writes<override_levels>()},  // IoStatus override_levels(const Override&);
//       unsupported_request(0x30),                           // removes a report of the following table
//   };
//   constexpr HidRequests kRequests{kRequestTable, &kCommonRequests};
//
// If a table has no row for a request, the table that it refers to (here kCommonRequests) is searched. Thus, the table
// of a device model only contains its differences. Requests without a row in any table are passed to `otherwise`, if it
// is set.
#pragma once
#include <span>

#include "common/writer.h"
#include "sense/platform/interfaces/hid_message.h"

struct HidReader {
  IoStatus (*run)(const HidReader& self, Writer& answer) = nullptr;
  const void* variable = nullptr;
  u16 size = 0;
  bool refuses_data = false;  // refuses requests that contain data
};

struct HidWriter {
  IoStatus (*run)(const HidWriter& self, std::span<const u8> data) = nullptr;
  void* variable = nullptr;
  u16 min_size = 0, max_size = 0;      // number of data bytes
  u32 max_value = 0;                   // maximum value
  IoStatus refusal = IoStatus::error;  // answer to larger values
};

// The length of answers to a SET or to a refused GET. Normally, they only contain the report's number, so their length
// is 1. For some reports, however, hosts expect the length of the request in these cases:
enum HidAnswerLength : u8 {
  kShortAnswers,                      // never
  kRequestLengthForSet,               // for each SET
  kRequestLengthForSetOfWrongLength,  // for a SET with a wrong length
  kRequestLengthForRefusedSet,        // for each refused SET
  kRequestLengthForSetAndRefusedGet,  // for each SET and for a refused GET
  // A refused GET is answered with the length of a successful answer.
  kFullLengthForRefusedGet
};

struct HidRequest {
  u8 id;
  HidReader get = {};
  HidWriter set = {};
  IoStatus (*may_set)() = nullptr;  // null: always allowed
  HidAnswerLength length = kShortAnswers;
  bool is_missing = false;
};
constexpr HidRequest unsupported_request(u8 id) { return {.id = id, .is_missing = true}; }

struct HidRequests {
  std::span<const HidRequest> rows;
  const HidRequests* next = nullptr;
  u32 (*otherwise)(std::span<u8> message,
                   u32 length) = nullptr;  // answers the request in place, like answer_hid_request()

  const HidRequest* find(u8 id) const;
};

// Answers a message in place and returns the answer's length.
u32 answer_hid_request(const HidRequests& requests, std::span<u8> message, u32 length);
void answer_hid_request(const HidRequests& requests, hid_msg* message);
// Answers the message with `request`, whatever report number the message contains.
void answer_hid_request(HidRequest request, hid_msg* message);

template <typename T>
constexpr HidReader reads(const T& variable) {
  return {[](const HidReader& self, Writer& answer) {
            return answer.write(self.variable, self.size) ? IoStatus::ok : IoStatus::error;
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

constexpr HidReader without_request_data(HidReader reader) {
  reader.refuses_data = true;
  return reader;
}

template <typename T>
constexpr HidWriter writes(T& variable) {
  return {[](const HidWriter& self, std::span<const u8> data) {
            std::memcpy(self.variable, data.data(), data.size());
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
            if (value > self.max_value) return self.refusal;
            std::memcpy(self.variable, &value, sizeof(T));
            return IoStatus::ok;
          },
          &variable,
          sizeof(T),
          sizeof(T),
          largest,
          refusal};
}
IoStatus write_bytes_within_limits(u8* bytes, std::span<const u8> data, auto max_value_of) {
  IoStatus status = IoStatus::ok;
  for (std::size_t i = 0; i < data.size(); ++i) {
    if (data[i] <= max_value_of(i))
      bytes[i] = data[i];
    else
      status = IoStatus::error;
  }
  return status;
}
template <std::size_t n>
constexpr HidWriter writes_each(u8 (&bytes)[n], u8 largest) {
  return {[](const HidWriter& self, std::span<const u8> data) {
            return write_bytes_within_limits(static_cast<u8*>(self.variable), data,
                                             [&](std::size_t) { return self.max_value; });
          },
          bytes, 1, n, largest};
}
template <const auto& limits, std::size_t n>  // `limits` contains the maximum value of each byte
constexpr HidWriter writes_each(u8 (&bytes)[n]) {
  static_assert(std::size(limits) == n);
  return {[](const HidWriter& self, std::span<const u8> data) {
            return write_bytes_within_limits(static_cast<u8*>(self.variable), data,
                                             [](std::size_t i) { return limits[i]; });
          },
          bytes, 1, n};
}
// Separate bytes that form one report. A SET may omit bytes at the end, which then keep their values.
struct HidByteSetting {
  u8* variable;
  u8 max_value = 1;
};
template <const auto& bytes>
constexpr HidReader reads_bytes() {
  return {[](const HidReader&, Writer& answer) {
    for (const HidByteSetting& byte : bytes) answer.write(*byte.variable);
    return IoStatus::ok;
  }};
}
template <const auto& bytes>
constexpr HidWriter writes_bytes() {
  return {[](const HidWriter&, std::span<const u8> data) {
            IoStatus status = IoStatus::ok;
            for (std::size_t i = 0; i < data.size(); ++i) {
              if (data[i] <= bytes[i].max_value)
                *bytes[i].variable = data[i];
              else
                status = IoStatus::error;
            }
            return status;
          },
          nullptr, 1, std::size(bytes)};
}
template <auto function, typename T>
constexpr HidWriter writer_for(IoStatus (*)(const T&)) {
  return {[](const HidWriter&, std::span<const u8> data) {
            T value;
            std::memcpy(&value, data.data(), sizeof value);
            return function(value);
          },
          nullptr, sizeof(T), sizeof(T)};
}
template <auto function>
constexpr HidWriter writer_for(IoStatus (*)(std::span<const u8>)) {
  return {[](const HidWriter&, std::span<const u8> data) { return function(data); }, nullptr, 0, 0xFFFF};
}
template <auto function>
constexpr HidWriter writes() {
  return writer_for<function>(+function);
}

// A SET with this value clears the data that a GET reads.
constexpr u8 kClearConfirmationValue = 0xAA;
template <auto clear>
IoStatus clear_if_confirmed(const u8& confirmation) {
  if (confirmation != kClearConfirmationValue) return IoStatus::bad_argument;
  clear();
  return IoStatus::ok;
}
template <auto clear>
constexpr HidWriter clears_if_confirmed() {
  return writes<clear_if_confirmed<clear>>();
}
