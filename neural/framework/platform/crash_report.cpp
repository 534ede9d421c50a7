/*
 * Prints a report when the kernel completes its crash log, using the function in `excPrintRtn`.
 * The report runs from the type of crash and the interrupted context to the call stack, the
 * registers and the errors of the second-level cache. backtrace() supplies the call stack and
 * turns the marker that may end a cut chain into a status.
 */
#include "neural/framework/platform/crash_report.h"

#include "kernel/exceptions/exception.h"
#include "kernel/host/crashlog.h"
#include "kernel/platform/devices.h"
#include "kernel/threads/backtrace.h"
#include "kernel/threads/thread.h"

PrintFunction excPrintRtn = nullptr;

KSQ_status backtrace(const _ksq_thread_context* frame, u64* addresses, u32 capacity, u32* count) {
  const KSQ_status status = _ksq_arch_backtrace(frame, addresses, capacity, count);
  // Values from kChainTooLong upwards are markers and not addresses. If five entries were written
  // and the fifth is a marker, the count becomes 4. Only kChainTooLong itself is reported as
  // KSQ_ST_TOO_SMALL; with other markers the shorter chain counts as complete.
  if (status != KSQ_ST_OK || !*count || addresses[*count - 1] < kChainTooLong) return status;
  const u64 cut = addresses[--*count];  // not a call site, but the reason why the chain was cut
  return cut == kChainTooLong ? KSQ_ST_TOO_SMALL : KSQ_ST_OK;
}

namespace {
// A type that isn't in the table prints only the heading, without a name or a line break.
void print_crash_type(PrintFunction out) {
  constexpr struct {
    u32 type;
    const char* name;
  } kNames[] = {{0, "Unknown\n"}, {1, "Unknown\n"}, {9, "Unknown\n"}, {5, "IRQ\n"},
                {6, "FIQ\n"},     {7, "NMI\n"},     {33, "NMI\n"}};
  out("\n\n\tException:  ");
  for (const auto& known : kNames)
    if (known.type == KSQ_crashlog_get_crashlog_type()) out(known.name);
}

void print_context(PrintFunction out, const _ksq_thread_context* frame) {
  if (!frame) {
    out("Error getting exception frame\n");
  } else if (_ksq_arch_is_register_frame_in_thread_context(frame)) {
    const _ksq_thread* const thread = _ksq_thread_get_current_thread_pointer();
    out("Thread %p (%s)\n", static_cast<const void*>(thread), thread->name);
  } else {
    out("Interrupt Context\n");
  }
}

void print_registers(PrintFunction out, const _ksq_thread_context& frame) {
  // %llX requires unsigned long long, which may be a different type from u64 even where both have
  // 64 bits.
  const auto value = [](u64 of) { return static_cast<unsigned long long>(of); };
  out("\n\tRegisters:\n");
  out("  pc    0x%016llX  psr   0x%016llX\n", value(frame.pc), value(frame.status));
  out("  far   0x%016llX  esr   0x%016llX\n\n", value(frame.fault_address), value(frame.syndrome));
  // Prints x0 to x29 in 15 pairs. x30 follows separately as the link register.
  for (int i = 0; i < 30; i += 2)
    out("  x%-5d0x%016llX  x%-5d0x%016llX\n", i, value(frame.x[i]), i + 1, value(frame.x[i + 1]));
  out("  lr    0x%016llX  sp    0x%016llX\n\n", value(frame.x[30]), value(frame.sp));
}

// Prints errors of the second-level cache.
void print_cache_error(PrintFunction out) {
  constexpr u64 kStatus = 0x14'0008, kAddress = 0x14'0010, kInformation = 0x14'0018;
  const Registers block = KSQ_dev_cjq;
  const auto value = [=](u64 offset) {
    return static_cast<unsigned long long>(read_register64(block.base + offset));
  };
  const auto status = value(kStatus), address = value(kAddress), information = value(kInformation);
  // Only the lower 32 bits of the status decide whether there is an error, but all 64 are printed.
  if (!static_cast<u32>(status)) return;
  out("  L2C_ERR_STS  0x%016llX\n", status);
  out("  L2C_ERR_ADR  0x%016llX\n", address);
  out("  L2C_ERR_INF  0x%016llX\n", information);
}
}  // namespace

u32 KSQ_platform_crashlog_complete() {
  const PrintFunction out = excPrintRtn;
  if (!out) return 0;
  const _ksq_thread_context* const frame = crashlog_get_exception_frame(nullptr);
  print_crash_type(out);
  print_context(out, frame);

  u64 calls[32];
  u32 count = 0;
  // The status is ignored because a cut chain is still worth printing. If the chain is too long,
  // the marker takes one of the 32 places and up to 31 calls remain.
  ignore(backtrace(frame, calls, std::size(calls), &count));
  // With fewer than two calls the report ends after the crash type and the context, so registers
  // and cache errors are left out too.
  if (count < 2) return 0;
  out("CPU = %d\n", 0);
  out("\n\tCall stack:\n");
  for (u32 i = 0; i < count; ++i) out("  0x%08llX\n", static_cast<unsigned long long>(calls[i]));
  if (frame)
    print_registers(out, *frame);
  else
    out("\n\tRegister frame unavailable\n");
  print_cache_error(out);
  return 0;
}
