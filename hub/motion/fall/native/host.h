// A host that stores all reports about falls.
#pragma once
#include <cstring>
#include <vector>

#include "hub/motion/fall/reports.h"

struct RecordingFallHost final : FallReportReceiver {
  void publish(std::span<const std::byte> report) override {
    reports.emplace_back(report.begin(), report.end());
  }
  void wake_host_for_fall() override { ++wakes; }
  void wake_host_for_recording() override {}
  bool is_awake() const override { return false; }
  u64 now() const override { return time; }

  template <typename Report>
  std::vector<Report> all() const {
    std::vector<Report> found;
    for (const auto& report : reports)
      if (report.size() == sizeof(Report) && std::to_integer<u8>(report[0]) == Report{}.code)
        std::memcpy(&found.emplace_back(), report.data(), sizeof(Report));
    return found;
  }
  u64 last_alert_reasons() const {
    u64 all = 0;
    for (const auto& status : this->all<FallStatusReport>()) all |= status.reason;
    return all;
  }

  std::vector<std::vector<std::byte>> reports;
  u32 wakes = 0;
  u64 time = 0;
};
