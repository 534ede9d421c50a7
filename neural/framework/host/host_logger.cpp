#include "neural/framework/host/host_logger.h"

#include <algorithm>
#include <cstring>

#include "kernel/exceptions/interrupts.h"

namespace {
constexpr u32 kTag = 0x4C'4F47;  // "LOG"
}

void CLoggerInterProcessor::Channel(::Channel& terminal, CSharedMemory& host) {
  texts_.emplace(host, terminal.size() * kTextSize, kTag);
  if (texts_->address()) channel_ = &terminal;
}

int CLoggerInterProcessor::send(TextKind kind, const char* text, int length) {
  if (length <= 0) return 0;
  const u64 size = std::min<u64>(static_cast<u64>(length), kTextSize);
  const InterruptsOff alone;
  if (!channel_->has_room()) return 0;  // the next place still holds a text that the host has not read
  const u64 place = texts_->address() + next_ * kTextSize;
  std::memcpy(reinterpret_cast<void*>(place), text, size);
  next_ = (next_ + 1) % channel_->size();
  channel_->send({place, size, kind});
  return static_cast<int>(size);
}

int CLoggerInterProcessor::tell(TextKind kind, const char* format, std::va_list arguments) {
  if (!channel_) return CLogger::tell(kind, format, arguments);
  char text[kTextSize];
  return send(kind, text, vsnprint(text, sizeof text, format, arguments));
}

int CLoggerInterProcessor::tell(TextKind kind, const char* prefix, Place place, const char* format,
                                std::va_list arguments) {
  if (!channel_) return CLogger::tell(kind, prefix, place, format, arguments);
  char text[kTextSize];
  return send(kind, text, BuildMessageString(text, sizeof text, prefix, place, format, arguments));
}

int CLoggerInterProcessor::ExcPrintInterProcessor(const char* format, ...) {
  if (!instance) return 0;
  std::va_list arguments;
  va_start(arguments, format);
  const int length = static_cast<CLoggerInterProcessor*>(instance)->tell(kPrinted, format, arguments);
  va_end(arguments);
  return length;
}
