// The face of a watch: the time, the heart of its wearer, and how far he has come today.
#pragma once
#include <string>
#include <vector>

#include "host/display/painter.h"
#include "soc/display/pipe.h"

struct WatchFace {
  std::string time;        // as "07:10"
  u32 pulse = 0;           // 0: unknown
  double steps_taken = 0;  // as a share of those that he wants to

  host::Painting painting() const;
  // As it is on the panel, in its case.
  static std::vector<std::string> draw(const soc::Picture& panel);
};
