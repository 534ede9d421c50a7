/*
 * Decodes the syndrome word of an AArch64 exception by viewing it as bit fields and choosing by
 * the exception class. Only aborts are described in more detail, by direction and cause, because
 * the lower bits are read that way for them alone. The same class decides whether the fault
 * address belongs to this exception.
 */
#include "host/syndrome.h"

#include "common/fields.h"
#include "host/text.h"

namespace host {
namespace {
// The fields overlap: `fault` covers the same 6 bits as `cause` and `level` together. A fault of
// 0b000111 is cause 1 at level 3, a missing mapping.
union Syndrome {
  u32 word = 0;
  Field32<26, 31> exception_class;
  Bit32<6> write;       // data aborts: set for a write
  Field32<2, 5> cause;  // cause of an abort
  Field32<0, 1> level;  // level of the translation table, for causes 0 to 3
  Field32<0, 5> fault;
  Bit32<10> lacks_address;  // an abort from the bus without a valid fault address
};

// Aborts have two classes: one for exceptions from a lower exception level, one for those from the same level.
enum ExceptionClass : u32 {
  kUndefinedInstruction = 0x00,
  kFloatingPointOff = 0x07,
  kIllegalState = 0x0E,
  kSupervisorCall = 0x15,
  kSystemRegister = 0x18,
  kInstructionAbortFromLowerLevel = 0x20,
  kInstructionAbort = 0x21,
  kMisalignedProgramCounter = 0x22,
  kDataAbortFromLowerLevel = 0x24,
  kDataAbort = 0x25,
  kMisalignedStackPointer = 0x26,
  kFloatingPointException = 0x2C,
  kAsynchronousAbort = 0x2F,
  kBreakpointInstruction = 0x3C,
};
// Numbered from 0 to match bits 2 to 5 of the word, so the order must stay.
enum AbortCause : u32 { kAddressSizeFault, kTranslationFault, kAccessFlagFault, kPermissionFault };
enum AbortFault : u32 { kBusError = 0b010000, kMisaligned = 0b100001 };

// Returns null for a class without a name, and the caller then prints its number.
const char* exception_class_name(u32 exception_class) {
  switch (exception_class) {
    case kUndefinedInstruction: return "undefined instruction";
    case kFloatingPointOff: return "floating point is switched off";
    case kIllegalState: return "illegal execution state";
    case kSupervisorCall: return "supervisor call";
    case kSystemRegister: return "system register";
    case kInstructionAbortFromLowerLevel:
    case kInstructionAbort: return "instruction abort";
    case kMisalignedProgramCounter: return "misaligned program counter";
    case kDataAbortFromLowerLevel:
    case kDataAbort: return "data abort";
    case kMisalignedStackPointer: return "misaligned stack pointer";
    case kFloatingPointException: return "floating-point exception";
    case kAsynchronousAbort: return "asynchronous abort";
    case kBreakpointInstruction: return "breakpoint instruction";
    default: return nullptr;
  }
}

std::string fault(const Syndrome& syndrome) {
  const unsigned level = syndrome.level;
  switch (syndrome.cause) {
    case kAddressSizeFault: return print("bad address size at level %u", level);
    case kTranslationFault: return print("no mapping at level %u", level);
    case kAccessFlagFault: return print("access flag at level %u", level);
    case kPermissionFault: return print("no permission at level %u", level);
  }
  // Other causes are told apart by all 6 bits. kMisaligned, 0b100001, has cause 8 and therefore
  // passes the switch above.
  switch (syndrome.fault) {
    case kBusError: return "no answer from the bus";
    case kMisaligned: return "misaligned";
    default: return print("fault %#x", +syndrome.fault);
  }
}
}  // namespace

// For example, 0x96000047 has class 0x25, the write bit set and fault 0b000111, which gives "data
// abort: write, no mapping at level 3".
std::string describe_syndrome(u32 word) {
  const Syndrome syndrome{word};
  const char* name = exception_class_name(syndrome.exception_class);
  if (!name) return print("exception class %#x", +syndrome.exception_class);
  // The two classes of an abort differ only in the lowest bit, so setting it merges them: 0x24 and
  // 0x25 both become 0x25.
  const u32 kind = syndrome.exception_class | 1;
  if (kind == kInstructionAbort) return std::string(name) + ": " + fault(syndrome);
  if (kind == kDataAbort)
    return std::string(name) + ": " + (syndrome.write ? "write, " : "read, ") + fault(syndrome);
  return name;
}

bool has_fault_address(u32 word) {
  const Syndrome syndrome{word};
  switch (syndrome.exception_class) {
    case kInstructionAbortFromLowerLevel:
    case kInstructionAbort:
    case kDataAbortFromLowerLevel:
    case kDataAbort: return !syndrome.lacks_address;
    case kMisalignedProgramCounter: return true;
    // A misaligned stack pointer ends here too, unlike a misaligned program counter, since it does
    // not report a fault address.
    default: return false;
  }
}

}  // namespace host
