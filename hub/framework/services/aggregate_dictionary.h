// Statistics for the host, who gets them a few at a time. Any service can have this extension; none of this image has it.
//
//   IoStatus init(RunLoop& main) override { extensions.append(&statistics_); ... }
//   AggregateDictionaryExtension statistics_{*this};
#pragma once
#include <array>

#include "hub/framework/services/service.h"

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

class AggregateDictionaryExtension final : public HMXServiceExtension {
 public:
  constexpr explicit AggregateDictionaryExtension(HMXService& owner) : owner_(owner) {}

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  IoStatus getPropertyByName(std::string_view name, Writer& out, HMXServiceClient* client) override;

 private:
  static constexpr u32 kRoom = 16, kWorthSending = 8;

  void note(AggregateEntry::Kind kind, u8 key, u32 value);
  void send();

  HMXService& owner_;
  std::array<AggregateEntry, kRoom> entries_{};
  u32 used_ = 0;
  bool is_enabled_ = false;
};
