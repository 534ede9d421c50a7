// Statistics of the strength of impacts for the host. Falls and other impacts are counted separately.
#pragma once
#include "hub/motion/fall/reports.h"

struct [[gnu::packed]] PeakHistogram {
  u8 code = 45;
  u64 sentAt = 0;
  u8 id = 0;
  u8 bins[24]{};  // numbers of impacts below 32 g, from 32 to 33 g, and so on; the last bin begins at 54 g
  u8 count = 0;
  u8 unused[2]{};
};
struct [[gnu::packed]] JerkHistogram {
  u8 code = 46;
  u64 sentAt = 0;
  u8 id = 0;
  u8 bins[34]{};  // below 2000 g a second, from 2000 to 3000, and so on; the last bin begins at 34,000
  u8 count = 0;
};
struct [[gnu::packed]] ImpactCodeCounts {
  u8 code = 47;
  u64 sentAt = 0;
  u8 id = 4;
  u8 unused = 0;
  // The peaks of the axes, with five bits for each; those of x are the lowest. 1: below 1 g, 2: below 2 g, and so on;
  // 31: at least 30 g.
  u16 codes[50]{};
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
