// Service extension that collects statistics and sends them to the host, a few entries at a time. Entries for which
// there is no space are sent later.
//
//   IoStatus init(RunLoop& main) override { extensions.append(&statistics_); ... }
//   void endpointPowerChanged(HMXEndpoint&, bool on) override { if (on) statistics_.send_entries(); }
//   AggregateDictionaryExtension statistics_{*this};
#pragma once
#include <array>

#include "hub/framework/services/aggregate_protocol.h"
#include "hub/framework/services/service.h"

class AggregateDictionaryExtension final : public HMXServiceExtension {
 public:
  constexpr explicit AggregateDictionaryExtension(HMXService& owner) : owner_(owner) {}

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  IoStatus getPropertyByName(std::string_view name, Writer& out, HMXServiceClient* client) override;
  void send_entries();  // sends all entries, if the host has enabled the statistics

 private:
  static constexpr u32 kMaxEntries = 16, kSendThreshold = 8;

  void record(AggregateEntry::Kind kind, u8 key, u32 value);

  HMXService& owner_;
  std::array<AggregateEntry, kMaxEntries> entries_{};
  u32 used_ = 0;
  bool is_enabled_ = false;
};
