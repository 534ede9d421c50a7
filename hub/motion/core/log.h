// The motion log. A record contains the address of its text, which only the host has, and the unformatted arguments. A
// line therefore takes only a few words, and this image formats nothing.
//
//   QVR_LOG("Ping %d", value);             // %d %u %x: 32 bits; %ll. and %zu: 64 bits; %f %e: float; no strings
//   QVR_LOG_DETAIL("rate,%f", rate);       // only if the host has requested details
#pragma once
#include <bit>
#include <concepts>
#include <type_traits>

#include "hub/framework/run_loops/run_loop.h"
#include "hub/motion/core/log_chunk.h"

#define QVR_LOG(format, ...) QVR_LOG_AT(1, format __VA_OPT__(, ) __VA_ARGS__)
#define QVR_LOG_DETAIL(format, ...) QVR_LOG_AT(2, format __VA_OPT__(, ) __VA_ARGS__)

#define QVR_LOG_AT(level, format, ...)                                                                \
  ({                                                                                                  \
    [[gnu::section(".motion_log_strings")]] static constexpr char text[] = format;                    \
    static_assert(                                                                                    \
        motion_log::argument_count(text) == decltype(motion_log::argument_word_count(__VA_ARGS__))(), \
        "the arguments are not those of the text");                                                   \
    QVR_log_write(level, text __VA_OPT__(, ) __VA_ARGS__);                                            \
  })

// A record's arguments are written between reserve and commit, while the log's lock is held.
u32* QVR_log_reserve_level(u32 count, s32 level);
inline u32* QVR_log_reserve(u32 count) { return QVR_log_reserve_level(count, 1); }
void QVR_log_commit(const char* format);

void QVR_log_set_level(s32 level);
void QVR_log_set_consumer(RunLoopEventSource& source);  // the source is signalled when there are new records

namespace motion_log {
template <typename T>
concept Argument = std::integral<T> || std::same_as<T, float> || std::is_enum_v<T>;

template <Argument... Arguments>
std::integral_constant<u32, (0 + ... + (sizeof(Arguments) > sizeof(u32) ? 2 : 1))> argument_word_count(
    Arguments...);

constexpr u32 argument_count(const char* format) {
  u32 words = 0;
  for (; *format; ++format) {
    if (*format != '%') continue;
    u32 size = 1;
    while (*++format == '.' || (*format >= '0' && *format <= '9')) {
    }
    for (; *format == 'l' || *format == 'z'; ++format)
      if (*format == 'z' || format[1] == 'l') size = 2;
    words += size;
  }
  return words;
}

template <Argument T>
void write(u32*& to, T value) {
  if constexpr (std::same_as<T, float>) {
    *to++ = std::bit_cast<u32>(value);
  } else {
    *to++ = static_cast<u32>(value);
    if constexpr (sizeof value > sizeof *to) *to++ = static_cast<u32>(static_cast<u64>(value) >> 32);
  }
}
}  // namespace motion_log

template <typename... Arguments>
void QVR_log_write(s32 level, const char* format, Arguments... arguments) {
  [[maybe_unused]] u32* to =
      QVR_log_reserve_level(decltype(motion_log::argument_word_count(arguments...))(), level);
  (motion_log::write(to, arguments), ...);
  QVR_log_commit(format);
}

namespace motion_log {
using Publish = void (*)(void* reader, const MotionLogChunk& chunk);
void read_records(bool is_wanted, Publish publish, void* reader);
}  // namespace motion_log

// Removes all records from the log. If `reader.is_log_enabled()`, passes them in chunks to `reader.publish()`. The
// reader must not write to the log during this call.
template <typename Reader>
void QVR_log_drain(Reader& reader) {
  motion_log::read_records(
      reader.is_log_enabled(),
      [](void* reader, const MotionLogChunk& chunk) { static_cast<Reader*>(reader)->publish(chunk); },
      &reader);
}
