// Classifies an impact as a fall, a near fall, or neither.
#pragma once
#include "hub/motion/fall/classifier.h"
#include "hub/motion/fall/reports.h"
#include "hub/motion/fall/settings.h"

class QVRHMXFallDetector {
 public:
  constexpr QVRHMXFallDetector(const FallSettings& settings, FallReporter& reporter)
      : settings_(settings), reporter_(reporter) {}

  // Classifies the impact and stores the result in `impact`. If the impact was not a fall, reports the reason to the
  // host.
  void detect(FallImpactRecord& impact);

 private:
  bool is_near_fall(const FallImpactRecord& impact, FallKind kind, float prior) const;
  bool is_bicycle_fall(const FallImpactRecord& impact) const;

  const FallSettings& settings_;
  FallReporter& reporter_;
};
