// A simulated watch with a kelsund chip, and the reports that its host receives from the chip.
#pragma once
#include <gtest/gtest.h>

#include "host/sense/machine.h"

struct KelsundFixture {
  using Bytes = host::SensingHost::Bytes;
  static constexpr u8 kMode = 0x00, kErrors = 0x4D;
  enum Mode : u8 { kOff, kStream = 2, kSingle = 3 };

  explicit KelsundFixture(const std::string& image) : machine(image) {}

  IoStatus set_mode(u8 mode) { return host.set(kKelsund, kMode, {mode}).status; }
  void run() { machine.session.run_for(200 * soc::kMillisecond); }
  std::vector<Bytes> sent(u8 id) {
    std::vector<Bytes> found;
    for (const host::SensingReport& report : host.reports)
      if (report.interface == kKelsund && report.bytes[0] == id) found.push_back(report.bytes);
    host.reports.clear();
    return found;
  }
  u32 errors(u32 which) { return host::value_at<u32>(host.get(kKelsund, kErrors).data, 4 * which); }

  // Lets the chip fail in several ways while it streams, and expects that the firmware restarts it and resumes the
  // stream.
  template <typename Chip>
  void expect_recovery(Chip& chip, u16 bad_status, u32 status_error, u8 entries) {
    const struct {
      const char* name;
      std::function<void()> happens;
      u32 error;
    } cases[] = {
        {"a bad status", [&] { chip.faults = bad_status; }, status_error},
        {"a wrong checksum", [&] { chip.wrong_answers = 1; }, 10},
        {"wrong checksums for a second",
         [&] {
           chip.wrong_answers = ~0u;
           machine.session.run_for(soc::kSecond);
           chip.wrong_answers = 0;
           machine.session.run_for(2 * soc::kSecond);
         },
         10},
        {"power lost",
         [&] {
           chip.set_power(false);
           chip.set_power(true);
         },
         12},
        {"silence",
         [&] {
           chip.is_silent = true;
           machine.session.run_for(3 * soc::kSecond);
           chip.is_silent = false;
         },
         0},
    };
    for (const auto& [name, happens, error] : cases) {
      SCOPED_TRACE(name);
      const u32 before = errors(error);
      happens();
      machine.session.run_for(soc::kSecond);
      EXPECT_GT(errors(error), before);
      sent(entries);
      run();
      EXPECT_GE(sent(entries).size(), 5u) << "it streams again";
    }
  }

  // Lets the host drive the chip directly, and calls `stops`, in which the host has to stop the chip. Afterwards, the
  // firmware must be able to stream again.
  void expect_stream_after_host(u8 entries, const std::function<void()>& stops) {
    constexpr u8 kDirect = 0x30;
    for (const u8 mode : {kStream, kOff}) {
      SCOPED_TRACE(int{mode});
      ASSERT_EQ(set_mode(kStream), IoStatus::ok);
      run();
      ASSERT_EQ(set_mode(mode), IoStatus::ok);
      ASSERT_EQ(host.set(kKelsund, kDirect, {1}).status, IoStatus::ok);
      stops();
      ASSERT_EQ(host.set(kKelsund, kDirect, {0}).status, IoStatus::ok);
      EXPECT_EQ(host.get(kKelsund, kMode).data, Bytes{kOff});
      sent(entries);
      EXPECT_EQ(set_mode(kStream), IoStatus::ok);
      run();
      EXPECT_GE(sent(entries).size(), 4u);
      EXPECT_EQ(set_mode(kOff), IoStatus::ok);
      run();
    }
  }

  host::SensingMachine machine;
  host::SensingHost& host = machine.host;
};
