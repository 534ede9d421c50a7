// A simulated watch whose optical measurements have started, and the reports that its host receives.
#pragma once
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/sense/machine.h"
#include "sense/optical/frame.h"

struct OpticalWatch {
  using Bytes = host::SensingHost::Bytes;
  struct Frame {
    FrameSection head;
    std::vector<OpticalSample> samples;
    std::vector<MotionSample> motion;
  };
  static constexpr std::size_t kContainerHead = 15;

  explicit OpticalWatch(const std::string& image) : machine(image) {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
  }
  void start() {
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    run_for(50 * soc::kMillisecond);
    EXPECT_EQ(host.set(kComm, 0x92, {1}).status, IoStatus::ok) << "nothing waits";
  }
  void request_all_frames() {
    EXPECT_EQ(host.set(kOptical, 0x05, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok);
  }
  void run_for(soc::Time time) { machine.session.run_for(time); }
  void choose(u8 mode) { EXPECT_EQ(host.set(kTelurix, 0x00, {mode}).status, IoStatus::ok) << int{mode}; }
  u8 mode() { return host.get(kTelurix, 0x00).data.at(0); }

  static bool is_frame(const host::SensingReport& report) {
    return report.interface == kOptical && report.bytes[0] >= 0x50 && report.bytes[0] <= 0x58;
  }
  std::vector<Frame> frames() const {
    std::vector<Frame> frames;
    for (const host::SensingReport& report : host.reports) {
      if (!is_frame(report)) continue;
      Reader reader(std::as_bytes(std::span(report.bytes)).subspan(kContainerHead));
      Frame& frame = frames.emplace_back(reader.read<FrameSection>());
      for (u32 i = 0; i < frame.head.count; ++i) frame.samples.push_back(reader.read<OpticalSample>());
      const u32 motions = reader.read<FrameSection>().count;
      for (u32 i = 0; i < motions; ++i) frame.motion.push_back(reader.read<MotionSample>());
    }
    return frames;
  }

  host::SensingMachine machine;
  host::SensingHost& host = machine.host;
};
