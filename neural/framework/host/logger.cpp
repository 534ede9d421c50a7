#include "neural/framework/host/logger.h"

#include <algorithm>
#include <cstring>

#include "common/format.h"
#include "kernel/exceptions/context.h"

namespace {
constexpr u32 kTexts = 768;      // as many as the channel has entries
constexpr u32 kTag = 0x4C'4F47;  // "LOG"
CLogger* logger = nullptr;
}  // namespace

CLogger::CLogger(Channel& channel, CSharedMemory& host)
    : channel_(channel), texts_(host, kTexts * kTextSize, kTag) {
  if (texts_.address()) logger = this;
}

int CLogger::tell(TextKind kind, const char* text, int length) {
  if (!logger || length <= 0 || !KSQ_arch_in_thread_context()) return 0;
  const u64 size = std::min<u64>(static_cast<u64>(length), kTextSize);
  const InterruptsOff alone;
  if (!logger->channel_.has_room()) return 0;  // the next place still holds a text that the host has not read
  const u64 place = logger->texts_.address() + logger->next_ * kTextSize;
  std::memcpy(reinterpret_cast<void*>(place), text, size);
  logger->next_ = (logger->next_ + 1) % kTexts;
  logger->channel_.send({place, size, kind});
  return static_cast<int>(size);
}

int CLogger::VPrint(const char* format, std::va_list arguments) {
  char text[kTextSize];
  return tell(kPrinted, text, ::format(text, sizeof text, format, arguments));
}

int CLogger::VError(const char* prefix, const char* format, std::va_list arguments) {
  char text[kTextSize];
  const int head = static_cast<int>(std::strlen(std::strcpy(text, prefix)));
  const int room = kTextSize - 1 - head;  // a line's end comes behind it
  const int length =
      head + std::min(::format(text + head, static_cast<u32>(room), format, arguments), room - 1);
  text[length] = '\n';
  return tell(kErrorText, text, length + 1);
}

int CLogger::Print(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const int length = VPrint(format, arguments);
  va_end(arguments);
  return length;
}
