#include "host/syndrome.h"

#include "common/fields.h"
#include "host/text.h"

namespace host {
namespace {
union Syndrome {
  u32 word = 0;
  Field32<26, 31> exception_class;
  Bit32<6> write;       // data aborts: set for a write
  Field32<2, 5> cause;  // cause of an abort
  Field32<0, 1> level;  // level of the translation table, for causes 0 to 3
  Field32<0, 5> fault;
  Bit32<10> lacks_address;  // an abort from the bus without a valid fault address
};

const char* class_name(u32 exception_class) {
  switch (exception_class) {
    case 0x00: return "undefined instruction";
    case 0x07: return "floating point is switched off";
    case 0x0E: return "illegal execution state";
    case 0x15: return "supervisor call";
    case 0x18: return "system register";
    case 0x20:
    case 0x21: return "instruction abort";
    case 0x22: return "misaligned program counter";
    case 0x24:
    case 0x25: return "data abort";
    case 0x26: return "misaligned stack pointer";
    case 0x2C: return "floating-point exception";
    case 0x2F: return "asynchronous abort";
    case 0x3C: return "breakpoint instruction";
    default: return nullptr;
  }
}

std::string fault(const Syndrome& syndrome) {
  const unsigned level = syndrome.level;
  switch (syndrome.cause) {
    case 0b0000: return print("bad address size at level %u", level);
    case 0b0001: return print("no mapping at level %u", level);
    case 0b0010: return print("access flag at level %u", level);
    case 0b0011: return print("no permission at level %u", level);
  }
  switch (syndrome.fault) {
    case 0b010000: return "no answer from the bus";
    case 0b100001: return "misaligned";
    default: return print("fault %#x", +syndrome.fault);
  }
}
}  // namespace

std::string describe_syndrome(u32 word) {
  const Syndrome syndrome{word};
  const char* name = class_name(syndrome.exception_class);
  if (!name) return print("exception class %#x", +syndrome.exception_class);
  const u32 kind = syndrome.exception_class & ~1u;
  if (kind == 0x20) return std::string(name) + ": " + fault(syndrome);
  if (kind == 0x24)
    return std::string(name) + ": " + (syndrome.write ? "write, " : "read, ") + fault(syndrome);
  return name;
}

bool has_fault_address(u32 word) {
  const Syndrome syndrome{word};
  switch (syndrome.exception_class) {
    case 0x20:
    case 0x21:
    case 0x24:
    case 0x25: return !syndrome.lacks_address;
    case 0x22: return true;
    default: return false;
  }
}

}  // namespace host
