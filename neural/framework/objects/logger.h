// Texts for whoever maintains the firmware. Until the host listens (neural/framework/host/host_logger.h) they go to the
// console; interrupt handlers tell nothing.
//
//   ZQM_ERROR(*this, "index exceeds the pool: %zu", index);  // if the object's level is high enough for errors
//   ZQM_ASSERT(index < kSize);                               // says so, and its thread goes no further
#pragma once
#include <cstdarg>

#include "neural/framework/objects/object.h"
#include "neural/protocol/texts.h"

extern u32 gCLoggerAsserted;  // for the crash log

// Called before an assertion is told; null: nobody prepares a core dump. `Prepare4Coredump` then gives -1.
using CoredumpHook = int (*)(bool is_verbose, void* context, bool has_asserted, bool rings_host);
extern CoredumpHook extPrepare4Coredump;
int Prepare4Coredump(bool is_verbose, void* context, bool has_asserted, bool rings_host);

class CLogger {
 public:
  using VPrinter = int (*)(const char* format, std::va_list arguments);
  using VFormatter = int (*)(char* out, std::size_t size, const char* format, std::va_list arguments);
  struct Place {
    const char* file;  // null: not told
    std::size_t line;
  };

  CLogger(VPrinter vprint, VFormatter vsnprint);
  virtual ~CLogger();
  CLogger(const CLogger&) = delete;

  static bool printEnabled, debugEnabled, errorEnabled, assertEnabled;

  // All give the length of what was told, 0 if nothing.
  [[gnu::format(printf, 1, 2)]] static int Print(const char* format, ...);
  static int VPrint(const char* format, std::va_list arguments);
  [[gnu::format(printf, 1, 2)]] static int Log(const char* format, ...);
  // The prefix is "ERR: ", "WRN: " or "MSG: ".
  [[gnu::format(printf, 4, 5)]] static int Error(const char* prefix, const char* file, std::size_t line,
                                                 const char* format, ...);
  [[gnu::format(printf, 4, 5)]] static int Assert(const char* prefix, const char* file, std::size_t line,
                                                  const char* format, ...);

  // A message: prefix, place, text and a line's end. The second one gives what it takes with its terminator, which
  // always fits.
  static int OutputMessage(const char* prefix, Place place, const char* format, std::va_list arguments);
  static int BuildMessageString(char* buffer, std::size_t size, const char* prefix, Place place,
                                const char* format, std::va_list arguments);

 protected:
  // Where each kind of text goes: what is told as it stands, and messages.
  using TextMethod = int (*)(const char* format, std::va_list arguments);
  using MessageMethod = int (*)(const char* prefix, Place place, const char* format, std::va_list arguments);
  struct Methods {
    TextMethod print, log;
    MessageMethod debug, error, assertion;
  };
  static Methods methods;

  static CLogger* instance;
  static VPrinter vprint;
  static VFormatter vsnprint;

 private:
  [[gnu::format(printf, 1, 2)]] static int printInternal(const char* format, ...);
};

[[noreturn]] void zqm_assertion_failed(const char* file, std::size_t line, const char* condition);

#define ZQM_TELL(prefix, ...) CLogger::Error(prefix, __FILE_NAME__, __LINE__, __VA_ARGS__)
#define ZQM_ERROR(object, ...)                                                         \
  do {                                                                                 \
    if ((object).debug_level() >= CDebugBase::kErrors) ZQM_TELL("ERR: ", __VA_ARGS__); \
  } while (false)
#define ZQM_WARNING(object, ...)                                                         \
  do {                                                                                   \
    if ((object).debug_level() >= CDebugBase::kWarnings) ZQM_TELL("WRN: ", __VA_ARGS__); \
  } while (false)
#define ZQM_MESSAGE(...) ZQM_TELL("MSG: ", __VA_ARGS__)

// With a text of its own where the condition would say nothing to the reader.
#define ZQM_ASSERT_TEXT(holds, text)                       \
  do {                                                     \
    if (!(holds)) [[unlikely]]                             \
      zqm_assertion_failed(__FILE_NAME__, __LINE__, text); \
  } while (false)
#define ZQM_ASSERT(holds) ZQM_ASSERT_TEXT(holds, #holds)
