// Task descriptors: what the neural engine fetches, one for each task of a network. A header, then groups of values for
// its registers.
#pragma once
#include <initializer_list>

#include "common/fields.h"

// What the engine tells of tasks.
union EngineEvent {
  enum Type : u32 { kCommitted = 1, kStarted = 3, kFinished = 5, kSwitched = 6, kAddressError = 13 };
  static constexpr u32 mask(std::initializer_list<Type> types) {  // in headers
    u32 bits = 0;
    for (const Type type : types) bits |= 1u << type;
    return bits;
  }

  u32 word = 0;
  Field32<0, 15> task;
  Field32<16, 23> network;
  Field32<24, 27> type;
  Field32<28, 31> previous_queue;  // of a switch
};

// The descriptors of an operation are a chain.
struct DescriptorHeader {
  union {
    u32 word;
    Field32<0, 15> task;
    Field32<16, 23> network;
    Bit32<24> follows;
    Bit32<25> is_last;
  } identity;
  union {
    u32 word;
    Field32<16, 23> next_size;  // words, less one
  } chain;
  union {
    u32 word;
    Field32<0, 15> log_events;  // that the engine must tell
    Field32<16, 31> exceptions;
  } events;
  union {
    u32 word;
    Field32<0, 15> debug_events;  // that somebody wants to see
  } debug;
  union {
    u32 word;
    Bit32<12> may_switch;  // to another queue, behind it
    Field32<16, 21> next_field;
    Bit32<24> is_long;  // the header has one more word
  } flags;
  u32 next;  // its offset in the text section
  union {
    u32 word;
    Field32<0, 3> kernel;  // what the engine does with each of its kinds of transfers
    Field32<4, 7> source;
    Field32<8, 11> destination;
    Field32<12, 15> next;
    Field32<16, 23> cores;  // a bit for each that takes part
  } engine;
};
static_assert(sizeof(DescriptorHeader) == 28);

struct qtx_TD_HEADER_t : DescriptorHeader {
  u32 extension;  // of a long one

  u32 size() const { return flags.is_long ? 32 : 28; }
};
static_assert(sizeof(qtx_TD_HEADER_t) == 32);

// The register that says on how many cores the task runs.
union CommonConfiguration {
  static constexpr u32 kRegister = 8;  // in words
  u32 word = 0;
  Field32<19, 20> cores_log2;

  u32 core_mask() const { return (1u << (1u << cores_log2)) - 1; }
};

// Begins a group: values for consecutive registers follow.
union RegisterGroup {
  u32 word = 0;
  Field32<2, 25> first;    // register, in words
  Field32<26, 31> others;  // values behind the first
};
