// Reads a coprocessor's crash log from memory. Of a damaged log, it returns whatever is readable.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "host/describe.h"
#include "host/image/symbols.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/protocol/register_frame.h"

namespace host {

struct CrashLog {
  CrashLogKind kind;
  u32 nested_type = 0;
  u64 nested_pc = 0;

  std::string message;
  std::string application_text;  // added by the application
  std::string version;
  std::array<u8, 16> uuid{};
  std::optional<u64> time;  // in timebase ticks

  std::optional<_ksq_thread_context> registers;

  struct CallStack {
    std::optional<u32> thread;
    bool in_handler;
    std::vector<u64> addresses;  // call sites, innermost first; the last entry may be a CallChainError
  };
  std::optional<CallStack> calls;

  struct Thread : CrashLogThread {
    std::vector<u64> calls;
  };
  std::vector<Thread> threads;

  struct RouteMessages : CrashMailbox {
    std::vector<MessageLogEntry> messages;  // oldest first
  };
  std::vector<RouteMessages> routes;

  std::vector<CrashMapping> memory_map;
  std::optional<CrashPowerCounters> power;

  struct Section {
    u32 tag;
    u32 flags;
    std::vector<std::byte> data;
  };
  std::vector<Section> other_sections;  // defined by the application

  std::vector<std::string> damage;  // describes each damaged part of the log

  const Thread* thread(std::string_view name) const;  // null if the log has no such thread
};

// Returns nothing if the memory holds no crash log.
std::optional<CrashLog> read_crash_log(std::span<const std::byte> memory);

std::string crash_reason(u32 type);  // for example "abort" or "data abort"
std::string to_text(const CrashLog& log, const Symbols& symbols = {},
                    const ProtocolDescriptions& protocols = kKernelProtocols);

}  // namespace host
