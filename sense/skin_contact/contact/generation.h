// What the generations' front ends bring to the detection of skin contact.
#pragma once
#include <algorithm>

#include "sense/optical/algorithm.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/skin_contact/contact/contact_detector.h"
#include "sense/skin_contact/contact/summary.h"

struct ContactGeneration {
  u64 requests;  // what the arbiter is asked for
  u8 snapshot;   // report
  u16 snapshot_size;
  bool has_blanks;                // measurements without light, too
  u64 summary_interval;           // microseconds
  ContactSettings settings = {};  // until the host has others
};
extern const ContactGeneration kContactGeneration;

ContactFrame contact_measure(const AlgorithmInput& input, bool uses_second);
void contact_switch_gain_control(bool on);
void contact_modulate(bool on);  // measure with modulated light

// Another look at the same frame. The result is why the contact ends, whatever the detector says, or kNoReason.
u8 contact_look_again(const AlgorithmInput& input);
// The host's wishes for that: look for its light again, or never do so by itself.
void contact_check_light();
void contact_hold_light_check(bool on);
void contact_describe(ContactSummary& summary);  // what that has seen

// The device's own requests, in front of those of both generations, and the description of its reports.
extern const HidRequests kFerraneRequests, kSharedFerraneRequests;
constexpr u32 kFerraneReportsSize = 107;
extern const std::array<u8, kFerraneReportsSize> kFerraneReports;

// It names its usage twice.
consteval std::array<u8, kFerraneReportsSize> ferrane_reports(HidReportSize snapshot) {
  constexpr u32 kPage = 3;
  const auto description = report_descriptor(0x00, 0x08,
                                             {{0x40, 172},
                                              {0x43, 18},
                                              {0x80, 14},
                                              {0x81, 21},
                                              {0x82, 15},
                                              {0x91, 198},
                                              {0xA1, 198},
                                              {0x70, 184},
                                              snapshot});
  std::array<u8, kFerraneReportsSize> result{};
  const auto usage = std::copy_n(description.begin(), kPage, result.begin());
  usage[0] = 0x09;
  usage[1] = 0x08;
  std::copy(description.begin() + kPage, description.end(), usage + 2);
  return result;
}
