#include "neural/framework/host/host_logger.h"

#include <algorithm>
#include <cstring>

#include "kernel/core/interrupts.h"
#include "neural/framework/host/real_channel.h"

::Channel* CLoggerInterProcessor::channel = nullptr;
u64 CLoggerInterProcessor::texts = 0;
u32 CLoggerInterProcessor::next = 0;

void CLoggerInterProcessor::Channel(::Channel& terminal) {
  texts = CSharedMemory::MallocSynchronous(terminal.size() * kTextSize, MemoryTag("LOG").word);
  if (!texts) return;
  channel = &terminal;
  next = 0;
  methods = {PrintInterProcessor, LogInterProcessor, DebugInterProcessor, ErrorInterProcessor,
             AssertInterProcessor};
}
CLoggerInterProcessor::~CLoggerInterProcessor() {
  methods = original_methods_;
  if (texts) CSharedMemory::FreeSynchronous(std::exchange(texts, 0));
}

int CLoggerInterProcessor::send(TextKind kind, const char* text, int length) {
  if (length <= 0) return 0;
  const u64 size = std::min<u64>(static_cast<u64>(length), kTextSize);
  const InterruptGuard alone;
  if (!channel->has_space()) return 0;  // the host has not read the text in the next entry yet
  const u64 place = texts + next * kTextSize;
  std::memcpy(reinterpret_cast<void*>(place), text, size);
  next = (next + 1) % channel->size();
  channel->send({place, size, kind});
  return static_cast<int>(size);
}

template <TextKind kind>
int CLoggerInterProcessor::print_to_host(const char* format, std::va_list arguments) {
  char text[kTextSize];
  return send(kind, text, vsnprint(text, sizeof text, format, arguments));
}
template <TextKind kind>
int CLoggerInterProcessor::print_to_host(const char* prefix, SourceLocation place, const char* format,
                                         std::va_list arguments) {
  char text[kTextSize];
  return send(kind, text, BuildMessageString(text, sizeof text, prefix, place, format, arguments));
}

int CLoggerInterProcessor::ExcPrintInterProcessor(const char* format, ...) {
  if (!instance) return 0;
  if (channel) channel->manager().DoorBellSet(CRealChannel::DoorBellRing);
  std::va_list arguments;
  va_start(arguments, format);
  const int length = methods.print(format, arguments);
  va_end(arguments);
  return length;
}
