// Statistics of the display for the image's reports (kernel/host/io_reporting.h): values by name, and histograms of the
// intervals between swaps and between displayed frames, in frame periods
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <span>

#include "display/protocol/status.h"

class GXVSimpleReporter {
 public:
  static constexpr u32 kMaxValues = 16;
  struct Channel {
    u64 id;  // the name, with up to eight characters
    const char* name;
  };
  struct ReportedValue {
    u64 id, value;
  };

  bool init_simple(const char* name, std::span<const Channel> channels);
  // Sets the values of channels; stops at the first unknown channel.
  GXVStatus report_simple_value(std::span<const ReportedValue> values);

 private:
  std::array<ReportedValue, kMaxValues> values_{};
  u32 count_ = 0;
};

namespace GXV {

class IntervalHistogram {
 public:
  // The first bucket counts intervals of one frame period, the last bucket all intervals that are too long for the
  // others.
  static constexpr u32 kBucketCount = 11;

  bool init_hist(u64 id, const char* name);
  void add_to_histogram(u64 time, u64 period);  // both parameters are in ticks
  u64 operator[](u32 bucket) const { return bucket < kBucketCount ? counts_[bucket] : 0; }

 private:
  std::array<u64, kBucketCount> counts_{};
  std::optional<u64> last_;
};

constexpr u64 report_id(const char (&name)[9]) {
  u64 id = 0;
  for (const char character : std::span(name).first(8)) id = id << 8 | static_cast<u8>(character);
  return id;
}

class UPReporterMgr {
 public:
  // Returns null if the host has no room for reports.
  static std::unique_ptr<UPReporterMgr> create(u64 frame_period);

  void swap_done(u64 time) { swaps_.add_to_histogram(time, frame_period_); }
  void frame_done(u64 time) { frames_.add_to_histogram(time, frame_period_); }
  // Sets the number of frames that the firmware created only to apply new settings. Hosts expect it in the value
  // "ambient".
  void set_settings_frame_count(u64 count);

  GXVSimpleReporter display, scanout;

 private:
  explicit UPReporterMgr(u64 frame_period) : frame_period_(frame_period) {}
  bool init();

  const u64 frame_period_;
  IntervalHistogram swaps_, frames_;
};

}  // namespace GXV
