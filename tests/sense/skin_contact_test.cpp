// needs: images/sensefw_wx72
// The host has it watched whether the watch is worn.
#include <gtest/gtest.h>

#include "host/sense/machine.h"
#include "sense/skin_contact/contact/contact_checks.h"

namespace {
using Bytes = host::SensingHost::Bytes;

struct SkinContact : testing::Test {
  SkinContact() {
    machine.session.boot();
    machine.session.run_until(
        [&] { return host.devices.contains(kFerrane) && host.devices.contains(kOptical); });
    constexpr u8 kWakeMode = 0xC1, kByNotice = 2;
    EXPECT_EQ(host.set(kComm, kWakeMode, {kByNotice}).status, IoStatus::ok);
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
  }
  void set(u8 report, const Bytes& data, IoStatus wanted = IoStatus::ok) {
    EXPECT_EQ(host.set(kFerrane, report, data).status, wanted) << std::hex << int{report};
  }
  Bytes get(u8 report) { return host.get(kFerrane, report).data; }

  struct Result {
    u8 is_on, reason;
    bool operator==(const Result&) const = default;
  };
  std::vector<Result> results() const {
    std::vector<Result> results;
    for (const host::SensingReport& report : host.reports)
      if (report.interface == kFerrane && report.bytes[0] == 0x80)
        results.push_back({report.bytes[12], report.bytes[13]});
    return results;
  }

  host::SensingMachine machine{"sensefw_wx72"};
  host::SensingHost& host = machine.host;
};
}  // namespace

TEST_F(SkinContact, IsReportedWhenItBeginsAndWhenItEnds) {
  set(0x00, {1});
  machine.session.run_until([&] { return !results().empty(); }, 20 * soc::kSecond);
  ASSERT_EQ(results().size(), 1u);
  EXPECT_EQ(results()[0], (Result{1, kNoReason}));
  EXPECT_EQ(get(0x00), Bytes{1});
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_EQ(results().size(), 1u);

  machine.skin.reflectance = 0;
  machine.session.run_until([&] { return results().size() > 1; }, 5 * soc::kSecond);
  ASSERT_EQ(results().size(), 2u);
  EXPECT_EQ(results()[1].is_on, 0);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(get(0x00), Bytes{0}) << "nothing is watched any more";
}

TEST_F(SkinContact, DeviceRefusesWhatItCannotDo) {
  const Bytes limits{0, 1, 0, 0, 0, 2, 0, 0, 1, 2, 3, 4, 0, 2, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 1, 0, 0};
  Bytes equal_windows = limits;
  equal_windows[17] = 2;
  const struct {
    u8 report;
    Bytes data;
    IoStatus status;
    Bytes then;
  } kCases[] = {
      {0x00, {2}, IoStatus::bad_argument, {0}},
      {0x60, {1, 5}, IoStatus::error, {1, 0}},
      {0x65, {1, 0, 0}, IoStatus::error, {0, 0, 0}},
      {0x65, {1, 100, 0}, IoStatus::ok, {1, 100, 0}},
      {0x61, {3}, IoStatus::error, {0}},
      {0xE0, equal_windows, IoStatus::error, Bytes(28)},
      {0xE0, limits, IoStatus::ok, limits},
  };
  for (const auto& [report, data, status, then] : kCases) {
    set(report, data, status);
    EXPECT_EQ(get(report), then) << std::hex << int{report};
  }
}
