// Texts for the host. They lie in its memory, as many as the channel has entries.
#pragma once
#include "neural/framework/memory/lent_memory.h"
#include "neural/framework/objects/logger.h"

class CLoggerInterProcessor : public CLogger {
 public:
  using CLogger::CLogger;
  ~CLoggerInterProcessor() override;

  void Channel(::Channel& terminal);  // from here on the host listens

  // Also when no thread can run: for the report of a crash.
  [[gnu::format(printf, 1, 2)]] static int ExcPrintInterProcessor(const char* format, ...);

 private:
  template <TextKind kind>
  static int tell(const char* format, std::va_list arguments);
  template <TextKind kind>
  static int tell(const char* prefix, Place place, const char* format, std::va_list arguments);
  static constexpr TextMethod PrintInterProcessor = tell<kPrinted>, LogInterProcessor = tell<kLogged>;
  static constexpr MessageMethod DebugInterProcessor = tell<kDebugText>,
                                 ErrorInterProcessor = tell<kErrorText>,
                                 AssertInterProcessor = tell<kAssertionText>;
  static int send(TextKind kind, const char* text, int length);

  static ::Channel* channel;
  static u64 texts;                 // their place; 0: there is none
  static u32 next;                  // with interrupts masked
  const Methods parked_ = methods;  // until the host listens
};
