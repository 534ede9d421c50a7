// Statistics of the strength of impacts for the host. Falls and other impacts are counted separately.
#pragma once
#include "hub/motion/fall/reports.h"

struct [[gnu::packed]] PeakHistogram {
  u8 code = 45;
  u64 sentAt = 0;
  u8 id = 0;
  u8 bins[24]{};  // the first bin begins at 32 g
  u8 count = 0;
  u8 unused[2]{};
};
struct [[gnu::packed]] JerkHistogram {
  u8 code = 46;
  u64 sentAt = 0;
  u8 id = 0;
  u8 bins[34]{};  // the first bin begins at 2000 g a second
  u8 count = 0;
};
struct [[gnu::packed]] ImpactCodeCounts {
  u8 code = 47;
  u64 sentAt = 0;
  u8 id = 4;
  u8 unused = 0;
  u16 codes[50]{};  // the peaks of all axes in g, with five bits for each
  u16 count = 0;
};
static_assert(sizeof(PeakHistogram) == 37 && sizeof(JerkHistogram) == 45 && sizeof(ImpactCodeCounts) == 113);

class FallStatistics {
 public:
  explicit FallStatistics(FallReportReceiver& host) : host_(host) {
    for (u8 other = 0; other < 2; ++other) {
      peaks_[other].id = other;
      jerks_[other].id = static_cast<u8>(2 + other);
    }
  }

  void add(const FallImpactRecord& impact, bool is_fall);

 private:
  template <typename Histogram>
  void count(Histogram& histogram, u32 bin);
  void send(auto& counted);

  FallReportReceiver& host_;
  PeakHistogram peaks_[2];  // histograms for falls, and for other impacts
  JerkHistogram jerks_[2];
  ImpactCodeCounts codes_;
  u64 first_ = 0;  // time of the first impact in the statistics
};
