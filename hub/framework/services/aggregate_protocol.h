// Commands that record statistics, and the records that the host gets.
#pragma once
#include "common/types.h"

// Payload: u32 key, u32 value. Commands whose names end with "AndSendLater" do not send their entry immediately: it
// waits for the next other command, or until there are many entries.
enum AggregateCommand : u32 {
  kAggregateCount = 5,  // counts how often the value occurs
  kAggregateSum = 8,
  kAggregateSend = 9,  // without payload
  kAggregateMark = 19,
  kAggregateSet = 20,
  kAggregateMarkAndSendLater = 21,
  kAggregateSetAndSendLater = 22,
  kAggregateSumAndSendLater = 23,
  kAggregateCountAndSendLater = 24,
  kAggregateEnable = 30,  // without payload; no statistics are sent before this command
};

constexpr u16 kAggregateReportType = 212;
struct [[gnu::packed]] AggregateEntry {
  // Kind of an entry. The kind of a counting entry also contains its count: after `occurred_once` follow the kinds for
  // 2, 3 and so on.
  enum Kind : u8 { free, mark, value, sum, occurred_once = 6, occurred_249_times = 254 };

  u8 start = 'J';
  u8 kind = free;
  u8 key = 0;
  u32 value_or_sum = 0;
};
static_assert(sizeof(AggregateEntry) == 7);
