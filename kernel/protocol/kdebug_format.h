// Debug events in a ring that host and coprocessor share, and the messages of endpoint 3 about it.
#pragma once
#include "common/fields.h"

union KdebugId {
  u32 word = 0;
  Field32<24, 31> event_class;
  Field32<16, 23> subclass;
  Field32<16, 31> filter_bit;  // position of the event's bit in the filter
  Field32<0, 15> code;
};

struct KdebugEvent {
  u64 time;  // in ticks; 0 marks a free or consumed slot
  u32 id;
  u32 thread;
  u32 arguments[4];
};
static_assert(sizeof(KdebugEvent) == 32);

constexpr u32 kKdebugHostRingCapacity = 4001;
constexpr u32 kKdebugLocalRingCapacity = 4000;
constexpr u32 kKdebugFilterSize = 8192;  // a bit for each class and subclass; 1 records the events
constexpr u32 kKdebugLostEventsId = 0x31FF'0000;

union KdebugWord {
  u64 word = 0;
  Field64<48, 55> type;
  Field64<0, 47> value;
  Field64<0, 23> capacity;  // for kKdebugRingAddress
  Field64<24, 47> ring_page;
};

// Messages from the host.
enum KdebugRequest : u32 {
  kKdebugSetRing = 1,    // value: physical address of the ring
  kKdebugSetFilter = 2,  // value: physical address of the filter
  kKdebugConsumed = 3,   // value: the new read index
  kKdebugReset = 4,
  kKdebugDisable = 5,
  kKdebugEnable = 6,
  kKdebugRequestNotification = 7,
  kKdebugQuery = 8,
  kKdebugFilterChanged = 9,
};

// Messages from the coprocessor.
enum KdebugNotification : u32 {
  kKdebugRequiredCapacity = 1,  // value: capacity of the ring that the host must provide, in events
  kKdebugRingAddress = 2,
  kKdebugFilterAddress = 3,  // value: physical address of the filter
  kKdebugReady = 4,          // value: the write index
  kKdebugTimeTypeChanged = 6,
};
