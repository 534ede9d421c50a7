// Collects the reports that the tested module sends to the host.
#pragma once
#include <vector>

#include "sense/heart_rate/device/reports.h"

std::vector<std::vector<u8>> reports;
u8 report_tag = 0x77;
bool host_has_space = true;

u32 telurix_report_route(const void* report, u32 length) {
  if (!host_has_space) return 1;
  const u8* const bytes = static_cast<const u8*>(report);
  reports.emplace_back(bytes, bytes + length);
  return 0;
}
