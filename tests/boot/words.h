// Offsets of the probe's registers, through which the test images report to their tests.
#pragma once
#include "common/types.h"

enum Word : u32 {
  kDone = 0x08,

  // Reports of the start test
  kInitialised = 0x10,  // the content of initialised data
  kCleared = 0x18,      // the content of zero-initialised memory
  kConstructed = 0x20,  // a constructor has run; the value is its position in the order
  kNullPage = 0x28,     // whether the page at address 0 is mapped
  kStackGuard = 0x30,
  kCodeAttributes = 0x88,  // mapping attribute words
  kDataAttributes = 0x98,

  // Reports of the sleep test
  kGoing = 0x38,      // the core is about to wait or to be powered down
  kReturned = 0x40,   // the return value of the function that has waited
  kPreserved = 0x48,  // whether registers kept their content

  // Reports of the exceptions test
  kHandler = 0x50,  // a handler runs; the value is the exception type
  kLoaded = 0x58,   // the loaded value after a handler has resolved the load's fault
  kCrashed = 0x60,  // the image stops; the value is the crash type
  kCrashPc = 0x68,
  kCrashSyndrome = 0x70,
  kCrashAddress = 0x78,
  kCallSite = 0x80,
  kLogComplete = 0xA0,  // the crash log is complete; the value is the crash type

  // Reports of the interrupts test
  kWokenByRegisterRead = 0x90,  // a thread was woken; the value is 1 if its registers kept their content
};

constexpr u32 kLine = 0x1'0005;

constexpr u64 kInitialValue = 0x0123'4567'89AB'CDEF;

enum class Sleep : u32 { waiting, powered_down };

enum class Exception : u32 {
  skipped,
  retried,
  asynchronous,
  nested,
  undefined_instruction,
  watched,  // an undefined instruction; a handler sees the exception, but does not handle it
  unmapped,
  backtrace,
  waking,    // the handler wakes a thread
  overflow,  // the start-up stack overflows
  thread_overflow,
};
constexpr u64 kLoadedByHandler = 0x1CED'CAFE;
