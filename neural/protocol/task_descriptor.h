// Task descriptors, which the neural engine fetches for each task of a network: a header, followed by groups of values
// for the engine's registers.
#pragma once
#include <initializer_list>

#include "common/fields.h"

// Events that the engine reports about tasks.
union EngineEvent {
  enum Type : u32 { kCommitted = 1, kStarted = 3, kFinished = 5, kTaskSwitched = 6, kAddressError = 13 };
  // Returns a mask with a bit for each of the given types, as used in descriptor headers.
  static constexpr u32 mask(std::initializer_list<Type> types) {
    u32 bits = 0;
    for (const Type type : types) bits |= 1u << type;
    return bits;
  }

  u32 word = 0;
  Field32<0, 15> task;
  Field32<16, 23> network;
  Field32<24, 27> type;
  Field32<28, 31> previous_queue;  // for kTaskSwitched: the queue that the engine has left
};

// The descriptors of an operation form a chain.
struct DescriptorHeader {
  // Flag in `kernel`, `source`, `destination` and `next`: the low bits contain the number of a base address register,
  // as in Operation::bars (program.h). Without the flag, the engine does not transfer this data. `next` needs the flag
  // in all descriptors of an operation except the last one.
  static constexpr u32 kHasBaseAddressFlag = 8;

  union {
    u32 word;
    Field32<0, 15> task;
    Field32<16, 23> network;
    Bit32<24> follows;
    Bit32<25> is_last;
  } identity;
  union {
    u32 word;
    Field32<16, 23> next_size;  // size of the next task's descriptor in words, minus one
  } chain;
  union {
    u32 word;
    Field32<0, 15> log_events;  // events that the engine must report
    Field32<16, 31> exceptions;
  } events;
  union {
    u32 word;
    Field32<0, 15> debug_events;  // events that were requested for debugging
  } debug;
  union {
    u32 word;
    Bit32<12> may_switch;  // the engine may switch to another queue after this task
    Field32<16, 21> next_field;
    Bit32<24> is_long;  // the header has an additional word
  } flags;
  u32 next;  // offset of the next descriptor in the text section
  union {
    u32 word;
    Field32<0, 3> kernel;
    Field32<4, 7> source;
    Field32<8, 11> destination;
    Field32<12, 15> next;
    Field32<16, 23> cores;  // a bit for each core that takes part
  } engine;
};
static_assert(sizeof(DescriptorHeader) == 28);

struct qtx_TD_HEADER_t : DescriptorHeader {
  u32 extension;  // only in long headers

  u32 size() const { return flags.is_long ? 32 : 28; }
};
static_assert(sizeof(qtx_TD_HEADER_t) == 32);

// The register that contains the number of cores for the task.
union CommonConfiguration {
  static constexpr u32 kRegisterIndex = 8;  // index in words
  u32 word = 0;
  Field32<19, 20> cores_log2;

  u32 core_mask() const { return (1u << (1u << cores_log2)) - 1; }
};

// The head of a register group. The values for consecutive registers follow.
union RegisterGroup {
  u32 word = 0;
  Field32<2, 25> first;    // first register, in words
  Field32<26, 31> others;  // number of values after the first one
};
