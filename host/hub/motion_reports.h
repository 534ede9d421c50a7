// What the motion algorithms tell their host, by the type of each report:
//
//   for (const StepReport& steps : host::reports_of<StepReport>(machine.driver.service("qvra"))) ...
//
// The types stand in hub/motion/core/reports.h and in the protocol.h of each kind of algorithm.
#pragma once
#include <string>
#include <vector>

#include "common/reader.h"
#include "host/hub/driver.h"

namespace host {

template <typename Report>
std::vector<Report> reports_of(const HubService& motion) {
  std::vector<Report> found;
  for (const HubReport& report : motion.reports)
    if (report.data.size() == sizeof(Report) && std::to_integer<u8>(report.data[0]) == Report{}.code)
      found.push_back(Reader(report.data).read<Report>());
  return found;
}

std::string describe_motion_report(std::span<const std::byte> report);  // as a line; empty: it is unknown

}  // namespace host
