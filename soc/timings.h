// Evaluates the measurements that an image reported through the probe (chip/probe.h).
#pragma once
#include <string>
#include <vector>

#include "soc/probe.h"

namespace soc {

struct Timing {
  std::string name;
  std::vector<Time> rounds;  // in instructions; if empty, the name is a heading
};

std::vector<Timing> timings(const std::vector<FirmwareProbe::Word>& words);
std::string to_text(const std::vector<Timing>& timings);  // formats a table; empty if there are no timings

}  // namespace soc
