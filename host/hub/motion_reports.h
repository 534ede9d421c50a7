// Finds reports of the motion algorithms by type:
//
//   for (const StepReport& steps : host::reports_of<StepReport>(machine.driver.service("qvra"))) ...
//
// The types are defined in hub/motion/core/reports.h and in the protocol.h of each kind of algorithm.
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

std::string activity_name(u32 activity);  // for an ActivityCode

// Returns a description of a report in one line, or an empty text if its type is unknown.
std::string describe_motion_report(std::span<const std::byte> report);

}  // namespace host
