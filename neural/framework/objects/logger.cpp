#include "neural/framework/objects/logger.h"

#include <algorithm>

#include "kernel/core/context.h"

u32 gCLoggerAsserted = 0;
CoredumpHook extPrepare4Coredump = nullptr;

int Prepare4Coredump(bool is_verbose, void* context, bool has_asserted, bool rings_host) {
  return extPrepare4Coredump ? extPrepare4Coredump(is_verbose, context, has_asserted, rings_host) : -1;
}

CLogger* CLogger::instance = nullptr;
CLogger::VPrinter CLogger::vprint = nullptr;
CLogger::VFormatter CLogger::vsnprint = nullptr;
CLogger::Methods CLogger::methods{};
bool CLogger::printEnabled = false, CLogger::debugEnabled = false, CLogger::errorEnabled = false,
     CLogger::assertEnabled = false;

CLogger::CLogger(VPrinter vprint, VFormatter vsnprint) {
  CLogger::vprint = vprint;
  CLogger::vsnprint = vsnprint;
  methods = {vprint, vprint, OutputMessage, OutputMessage, OutputMessage};
  printEnabled = debugEnabled = errorEnabled = assertEnabled = true;
  gCLoggerAsserted = 0;
  instance = this;
}
CLogger::~CLogger() { instance = nullptr; }

namespace {
// Evaluates `call` with the variable arguments that follow `format`.
#define CALL_WITH_ARGUMENTS(format, call) \
  std::va_list arguments;                 \
  va_start(arguments, format);            \
  const int length = call;                \
  va_end(arguments);                      \
  return length

bool can_log(const CLogger* logger, bool enabled) {
  return logger && enabled && KSQ_arch_in_thread_context();
}
}  // namespace

int CLogger::VPrint(const char* format, std::va_list arguments) {
  return can_log(instance, printEnabled) ? methods.print(format, arguments) : 0;
}
int CLogger::Print(const char* format, ...) { CALL_WITH_ARGUMENTS(format, VPrint(format, arguments)); }
int CLogger::Log(const char* format, ...) {
  if (!can_log(instance, printEnabled)) return 0;
  CALL_WITH_ARGUMENTS(format, methods.log(format, arguments));
}
int CLogger::Error(const char* prefix, const char* file, std::size_t line, const char* format, ...) {
  if (!can_log(instance, errorEnabled)) return 0;
  CALL_WITH_ARGUMENTS(format, methods.error(prefix, {file, line}, format, arguments));
}
int CLogger::Assert(const char* prefix, const char* file, std::size_t line, const char* format, ...) {
  gCLoggerAsserted = 1;
  Prepare4Coredump(false, nullptr, true, true);
  if (!can_log(instance, assertEnabled)) return 0;
  CALL_WITH_ARGUMENTS(format, methods.assertion(prefix, {file, line}, format, arguments));
}

int CLogger::printInternal(const char* format, ...) {
  CALL_WITH_ARGUMENTS(format, vprint(format, arguments));
}

int CLogger::OutputMessage(const char* prefix, SourceLocation place, const char* format,
                           std::va_list arguments) {
  if (!vprint) return 0;
  const int head = place.file ? printInternal("%s%s, %zu: ", prefix, place.file, place.line)
                              : printInternal("%s: ", prefix);
  const int text = vprint(format, arguments);
  return head + text + printInternal("%s", "\n");
}

int CLogger::BuildMessageString(char* buffer, std::size_t size, const char* prefix, SourceLocation place,
                                const char* format, std::va_list arguments) {
  constexpr std::size_t kEnd = 2;  // line feed and terminator
  if (!vsnprint || size <= kEnd) return 0;
  const std::size_t room = size - kEnd;
  FormattedText<kTextSize> head;
  if (place.file)
    head.add("%s%s, %zu: ", prefix, place.file, place.line);
  else
    head.add("%s: ", prefix);
  std::size_t length = std::min<std::size_t>(head.length(), room);
  std::copy_n(static_cast<const char*>(head), length, buffer);
  const int text = vsnprint(buffer + length, room - length + 1, format, arguments);
  length = std::min(length + static_cast<std::size_t>(std::max(text, 0)), room);
  buffer[length] = '\n';
  buffer[length + 1] = 0;
  return static_cast<int>(length + kEnd);
}
