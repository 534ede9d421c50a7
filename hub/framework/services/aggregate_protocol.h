// What is counted for the host, and how he is told.
#pragma once
#include "common/types.h"

enum AggregateCommand : u32 {  // u32 key, u32 value; those with "later" wait for others
  kAggregateCount = 5,         // how often this value comes
  kAggregateSum = 8,
  kAggregateSend = 9,  // no data
  kAggregateMark = 19,
  kAggregateSet = 20,
  kAggregateMarkLater = 21,
  kAggregateSetLater = 22,
  kAggregateSumLater = 23,
  kAggregateCountLater = 24,
  kAggregateEnable = 30,  // no data; nothing is sent before
};

constexpr u16 kAggregateReport = 212;
struct [[gnu::packed]] AggregateEntry {
  enum Kind : u8 { free, mark, value, sum, first_count = 6, last_count = 254 };  // a count is the kind less 5

  u8 start = 'J';
  u8 kind = free;
  u8 key = 0;
  u32 value_or_sum = 0;
};
static_assert(sizeof(AggregateEntry) == 7);
