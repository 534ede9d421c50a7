/*
 * Turns a parsed crash log into text for people. Before anything is printed, an AddressTranslator
 * collects the log's code addresses and looks up their source lines together; registers and call
 * stacks then take their names from it, with the symbols as a fallback. The parts are appended in
 * a fixed order, from the reason for the crash to sections that only the application understands,
 * and parts that the log lacks are left out.
 */
#include "host/crashlog.h"
#include "host/source_lines.h"
#include "host/syndrome.h"
#include "host/text.h"
#include "kernel/protocol/thread_state.h"

namespace host {
namespace {
// Number of messages that are printed for each connection (route) of the coprocessor; older ones are omitted.
constexpr u32 kMaxMessages = 16;

// The prefix is omitted for zero, so a thread without a wait object reads "waits for 0".
std::string hex(u64 value) { return print("%#lx", value); }

std::string reason(const CrashLog& log) {
  std::string text = "crash log: " + crash_reason(log.kind.type);
  if (log.time) text += " after " + format_ticks_as_seconds(*log.time) + " s";
  text += '\n';
  // Messages may bring their own line break, and a second one would leave an empty line.
  if (!log.message.empty()) text += "  " + log.message + (log.message.back() == '\n' ? "" : "\n");
  if (!log.version.empty()) text += "  " + log.version + '\n';
  if (log.kind.nested)
    text += "  another crash while this was written: " + crash_reason(log.nested_type) + " at " +
            hex(log.nested_pc) + '\n';
  if (log.kind.truncated) text += "  the log did not fit its memory\n";
  for (const auto& damage : log.damage) text += "  damaged: " + damage + '\n';
  return text;
}

// Omits the calls that wrote the crash log itself.
std::span<const u64> skip_crash_log_calls(std::span<const u64> calls, const Symbols& symbols) {
  // Searches from the outermost call inwards and cuts after the first match, so everything that
  // the crash-log writer called goes too. With a match at index 2 of 5 calls, those at 3 and 4
  // remain. The result is a view of the caller's addresses, not a copy.
  for (std::size_t i = calls.size(); i > 0; --i)
    if (symbols.function_at(calls[i - 1]).starts_with("_ksq_crashlog_write")) return calls.subspan(i);
  return calls;
}

// Translates the log's addresses to function and line if debug information is available, otherwise to the nearest
// symbol.
class AddressTranslator {
 public:
  // Keeps a reference to the symbols, which must outlive the translator.
  AddressTranslator(const CrashLog& log, const Symbols& symbols)
      : symbols_(symbols), lines_(symbols.program, collect_addresses(log)) {}

  std::string function_and_line(u64 address) const {
    const auto lines = lines_.at(address);
    return lines.empty() ? symbols_.function_at(address) : lines.front();
  }
  // An address can stand for several source lines, and all of them are printed.
  // function_and_line() shows just the first, as it has to fit into a sentence.
  std::string describe_call_stack(std::span<const u64> addresses) const {
    std::string text;
    for (const u64 address : addresses) {
      const auto lines = lines_.at(address);
      if (lines.empty()) text += "    " + function_name_or_error_text(address) + '\n';
      for (const std::string& line : lines) text += "    " + line + '\n';
    }
    return text;
  }

 private:
  // Any address that is to be shown with its source line must be added here, because the lines are
  // looked up once, in the constructor. The register x30 is the link register, which holds a
  // return address.
  static std::vector<u64> collect_addresses(const CrashLog& log) {
    std::vector<u64> all;
    const auto add = [&](const std::vector<u64>& calls) {
      all.insert(all.end(), calls.begin(), calls.end());
    };
    if (log.registers) add({log.registers->pc, log.registers->x[30]});
    if (log.calls) add(log.calls->addresses);
    for (const auto& thread : log.threads) add(thread.calls);
    return all;
  }
  // A call stack can end with a code that tells why the walk stopped. These values must be tested
  // before the symbols are asked, since they are not addresses.
  std::string function_name_or_error_text(u64 address) const {
    switch (address) {
      case kChainTooLong: return "...";
      case kChainHasNullFrame: return "(end of the stack)";
      case kChainHasBadFrame: return "(no readable stack frame)";
      case kChainReturnsToData: return "(not a code address)";
      default: return symbols_.function_at(address);
    }
  }

  const Symbols& symbols_;
  const SourceLines lines_;
};

std::string describe_registers(const _ksq_thread_context& frame, const AddressTranslator& translator) {
  std::string text = "registers\n  at " + translator.function_and_line(frame.pc) + ", link register " +
                     translator.function_and_line(frame.x[30]) + ", status " + hex(frame.status) + '\n';
  if (frame.syndrome) {
    text += "  " + describe_syndrome(frame.syndrome);
    // The fault address is shown only if the syndrome says that it is valid. A physical address of
    // all ones means that there is none; inverting it gives zero, which drops that part.
    if (has_fault_address(frame.syndrome))
      text += ", address " + hex(frame.fault_address) +
              (~frame.fault_physical ? ", physical " + hex(frame.fault_physical) : "");
    text += '\n';
  }
  TableRows rows;
  // Entries 0 to 30 are the registers x0 to x30 and entry 31 is the stack pointer, which makes
  // eight rows of four. The frame's array must not be read at 31.
  for (u32 i = 0; i < 32; ++i) {
    if (i % 4 == 0) rows.emplace_back();
    rows.back().push_back(i < 31 ? "x" + std::to_string(i) : "sp");
    rows.back().push_back(hex(i < 31 ? frame.x[i] : frame.sp));
  }
  return text + table(rows);
}

std::string describe_thread_state(const CrashLog::Thread& thread) {
  switch (thread.state) {
    // The thread that was running has the same state as those that are ready, and only the flag in
    // its number tells them apart.
    case KSQ_THRSTATE_RUNNABLE: return thread.id & CrashLogThread::kCurrentThreadFlag ? "running" : "ready";
    case KSQ_THRSTATE_SUSPENDED: return "suspended";
    case KSQ_THRSTATE_BLOCKED: return "waits for " + hex(thread.wait_object);
    case KSQ_THRSTATE_SEMAPHORE_WAIT: return "waits for semaphore " + hex(thread.wait_object);
    case KSQ_THRSTATE_LOCK_WAIT: return "waits for lock " + hex(thread.wait_object);
    case KSQ_THRSTATE_ENDED: return "ended";
    default: return print("state %u", thread.state);
  }
}

std::string describe_thread(const CrashLog::Thread& thread) {
  std::string priority = "priority " + std::to_string(thread.priority);
  if (thread.priority != thread.base_priority) priority += print(" (from %u)", thread.base_priority);
  // The flag has to be removed from the number, or the running thread 2 would be printed as
  // 2147483650.
  return print("  %u \"%s\", %s, %s, %lu of %lu bytes of stack used\n",
               thread.id & ~CrashLogThread::kCurrentThreadFlag, text_of(thread.name).c_str(),
               priority.c_str(), describe_thread_state(thread).c_str(), thread.stack_used, thread.stack_size);
}

// Route 0 is the connection to the host.
std::string describe_route(const CrashLog::RouteMessages& route, const ProtocolDescriptions& protocols) {
  std::string text = route.route ? print("messages of route %u\n", route.route) : "messages of the host\n";
  const auto& all = route.messages;
  // `protocols` does not contain the protocols of links to other coprocessors.
  const ProtocolDescriptions known_protocols = route.route ? ProtocolDescriptions() : protocols;
  // Starts at the first of the newest 16 messages: with 20 messages that is index 4. The
  // comparison is needed because the unsigned difference would wrap around for fewer than 16.
  for (std::size_t i = all.size() > kMaxMessages ? all.size() - kMaxMessages : 0; i < all.size(); ++i) {
    // The direction is stored in some bits of the time and has no field of its own.
    const bool received = (all[i].time & kMessageDirectionMask) == kMessageReceived;
    const u32 endpoint = static_cast<u32>(all[i].endpoint);
    text += print("  %s %s %-13s %s\n", format_ticks_as_seconds(all[i].time).c_str(), received ? "->" : "<-",
                  endpoint_name(endpoint, known_protocols).c_str(),
                  describe(received, endpoint, all[i].payload, known_protocols).c_str());
  }
  return text;
}
}  // namespace

// The types cover exceptions of the processor as well as aborts and requests by software. An
// unknown type, as a damaged log may contain, is printed as a number.
std::string crash_reason(u32 type) {
  switch (type) {
    case kUndefinedInstruction: return "undefined instruction";
    case kSupervisorCall: return "supervisor call";
    case kInstructionAbort: return "instruction abort";
    case kDataAbort: return "data abort";
    case kAsynchronousAbort: return "asynchronous abort";
    case kFloatingPointException: return "floating-point exception";
    case KSQ_CRASH_ABORT: return "abort";
    case KSQ_CRASH_FATAL: return "fatal";
    case KSQ_CRASH_MESSAGE_LOG_STOP: return "asked for by the host, which stopped the image";
    case KSQ_CRASH_MESSAGE_LOG: return "asked for by the host";
    default: return print("exception of type %u", type);
  }
}

std::string to_text(const CrashLog& log, const Symbols& symbols, const ProtocolDescriptions& protocols) {
  const AddressTranslator translator(log, symbols);
  std::string text = reason(log);
  if (log.registers) text += describe_registers(*log.registers, translator);
  // A crash can precede the first thread, in which case the stack has no thread number. The calls
  // of the crash-log writer are removed only from this stack; those of the threads below are
  // printed in full.
  if (log.calls) {
    text +=
        log.calls->thread ? print("calls in thread %u", *log.calls->thread) : "calls before the first thread";
    text += std::string(log.calls->in_handler ? ", in a handler\n" : "\n") +
            translator.describe_call_stack(skip_crash_log_calls(log.calls->addresses, symbols));
  }
  if (!log.threads.empty()) text += "threads\n";
  for (const auto& thread : log.threads)
    text += describe_thread(thread) + translator.describe_call_stack(thread.calls);
  if (log.power)
    text += print("slept %lu times, lost its state %lu times, awake %u %% of the time\n", log.power->sleeps,
                  log.power->wakes, log.power->duty_cycle);
  // Routes without messages would only add an empty heading.
  for (const auto& one : log.routes)
    if (!one.messages.empty()) text += describe_route(one, protocols);
  if (!log.application_text.empty()) text += "the application says\n" + log.application_text + '\n';
  for (const auto& section : log.other_sections)
    text += print("section %s, %zu bytes\n", unpack_characters(section.tag, 4).c_str(), section.data.size());
  return text;
}

}  // namespace host
