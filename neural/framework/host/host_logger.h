// Sends log texts to the host. The texts are stored in the host's memory, one for each entry of the channel.
#pragma once
#include "neural/framework/memory/host_allocations.h"
#include "neural/framework/objects/logger.h"

class CLoggerInterProcessor : public CLogger {
 public:
  using CLogger::CLogger;
  ~CLoggerInterProcessor() override;

  void Channel(::Channel& terminal);  // redirects the log to the host

  // Works without threads, for crash reports.
  [[gnu::format(printf, 1, 2)]] static int ExcPrintInterProcessor(const char* format, ...);

 private:
  template <TextKind kind>
  static int print_to_host(const char* format, std::va_list arguments);
  template <TextKind kind>
  static int print_to_host(const char* prefix, SourceLocation place, const char* format,
                           std::va_list arguments);
  static constexpr WriteTextMethod PrintInterProcessor = print_to_host<kPrintText>,
                                   LogInterProcessor = print_to_host<kLogText>;
  static constexpr WriteMessageMethod DebugInterProcessor = print_to_host<kDebugText>,
                                      ErrorInterProcessor = print_to_host<kErrorText>,
                                      AssertInterProcessor = print_to_host<kAssertionText>;
  static int send(TextKind kind, const char* text, int length);

  static ::Channel* channel;
  static u64 texts;                           // address of the texts; 0: none
  static u32 next;                            // index of the next text; protected by masking interrupts
  const Methods original_methods_ = methods;  // the log's original methods, which Channel() replaces
};
