// Log texts for the firmware's maintainers. They go to the console until the host has set up its log
// (neural/framework/host/host_logger.h). Interrupt handlers cannot log.
//
//   ZQM_ERROR(*this, "index exceeds the pool: %zu", index);  // if the object's debug level includes errors
//   ZQM_ASSERT(index < kSize);                               // on failure, logs the condition and stops the thread
#pragma once
#include <cstdarg>

#include "neural/framework/objects/object.h"
#include "neural/protocol/texts.h"

extern u32 gCLoggerAsserted;  // 1 after a failed assertion; the firmware itself does not read it

// Called before a failed assertion is logged. Null: core dumps are not supported, and `Prepare4Coredump` returns -1.
using CoredumpHook = int (*)(bool is_verbose, void* context, bool has_asserted, bool rings_host);
extern CoredumpHook extPrepare4Coredump;
int Prepare4Coredump(bool is_verbose, void* context, bool has_asserted, bool rings_host);

class CLogger {
 public:
  using VPrinter = int (*)(const char* format, std::va_list arguments);
  using VFormatter = int (*)(char* out, std::size_t size, const char* format, std::va_list arguments);
  struct SourceLocation {
    const char* file;  // null: unknown
    std::size_t line;
  };

  CLogger(VPrinter vprint, VFormatter vsnprint);
  virtual ~CLogger();
  CLogger(const CLogger&) = delete;

  static bool printEnabled, debugEnabled, errorEnabled, assertEnabled;

  // All of these functions return the length of the written text, 0 if nothing was written.
  [[gnu::format(printf, 1, 2)]] static int Print(const char* format, ...);
  static int VPrint(const char* format, std::va_list arguments);
  [[gnu::format(printf, 1, 2)]] static int Log(const char* format, ...);
  // The prefix is "ERR: ", "WRN: " or "MSG: ".
  [[gnu::format(printf, 4, 5)]] static int Error(const char* prefix, const char* file, std::size_t line,
                                                 const char* format, ...);
  [[gnu::format(printf, 4, 5)]] static int Assert(const char* prefix, const char* file, std::size_t line,
                                                  const char* format, ...);

  // A message consists of prefix, place, text and line feed. BuildMessageString() returns the number of characters
  // including the terminator, which always fits.
  static int OutputMessage(const char* prefix, SourceLocation place, const char* format,
                           std::va_list arguments);
  static int BuildMessageString(char* buffer, std::size_t size, const char* prefix, SourceLocation place,
                                const char* format, std::va_list arguments);

 protected:
  // Functions that output plain texts, and functions that output messages.
  using WriteTextMethod = int (*)(const char* format, std::va_list arguments);
  using WriteMessageMethod = int (*)(const char* prefix, SourceLocation place, const char* format,
                                     std::va_list arguments);
  struct Methods {
    WriteTextMethod print, log;
    WriteMessageMethod debug, error, assertion;
  };
  static Methods methods;

  static CLogger* instance;
  static VPrinter vprint;
  static VFormatter vsnprint;

 private:
  [[gnu::format(printf, 1, 2)]] static int printInternal(const char* format, ...);
};

[[noreturn]] void zqm_assertion_failed(const char* file, std::size_t line, const char* condition);

#define ZQM_LOG(prefix, ...) CLogger::Error(prefix, __FILE_NAME__, __LINE__, __VA_ARGS__)
#define ZQM_ERROR(object, ...)                                                            \
  do {                                                                                    \
    if ((object).debug_level() >= CDebugBase::kErrorLevel) ZQM_LOG("ERR: ", __VA_ARGS__); \
  } while (false)
#define ZQM_WARNING(object, ...)                                                            \
  do {                                                                                      \
    if ((object).debug_level() >= CDebugBase::kWarningLevel) ZQM_LOG("WRN: ", __VA_ARGS__); \
  } while (false)
#define ZQM_MESSAGE(...) ZQM_LOG("MSG: ", __VA_ARGS__)

// Logs `text` instead of the condition, for conditions that would not explain the problem.
#define ZQM_ASSERT_TEXT(condition, text)                   \
  do {                                                     \
    if (!(condition)) [[unlikely]]                         \
      zqm_assertion_failed(__FILE_NAME__, __LINE__, text); \
  } while (false)
#define ZQM_ASSERT(condition) ZQM_ASSERT_TEXT(condition, #condition)
