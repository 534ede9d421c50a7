// Properties of the generations' front ends for skin contact.
#pragma once
#include <algorithm>

#include "sense/optical/algorithm.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/skin_contact/contact/contact_detector.h"
#include "sense/skin_contact/contact/summary.h"

struct ContactHardwareTraits {
  u64 requests;  // the detector's measurements, as a request to the arbiter (optical/arbiter.h)
  u8 snapshot;   // number of the report with all data on which the detector's decision is based
  u16 snapshot_size;
  bool has_flicker_measurement;   // whether measurements without the LED are also made
  u64 summary_interval;           // in microseconds
  WristMotionSummary no_motion;   // reported in summaries if the movement is unknown
  ContactSettings settings = {};  // initial settings
};
extern const ContactHardwareTraits kContactHardwareTraits;

ContactFrame contact_extract_frame(const AlgorithmInput& input, bool uses_second_photodiode);
void contact_enable_gain_control(bool on);
void contact_enable_modulation(bool on);  // switches to modulated light

// Checks a frame additionally, after the contact detector has evaluated it. Returns why the contact has ended according
// to this check, or kNoReason if it has not.
u8 contact_run_additional_check(const AlgorithmInput& input);
// The host can request a new calibration of the additional check, or disable automatic calibrations.
void contact_request_light_check_tuning();
void contact_set_tuning_only_on_request(bool on);
void contact_fill_summary(ContactSummary& summary);  // adds the results of the additional check

// The device's requests: first those of the generation, then those that both generations share.
// `kFerraneReportDescriptor` describes the device's reports.
extern const HidRequests kFerraneRequests, kSharedFerraneRequests;
constexpr u32 kFerraneReportDescriptorSize = 107;
extern const std::array<u8, kFerraneReportDescriptorSize> kFerraneReportDescriptor;

// Creates the description of the device's reports. Unlike the result of report_descriptor(), it also contains the
// device's usage (0x08) directly after the usage page.
consteval std::array<u8, kFerraneReportDescriptorSize> ferrane_report_descriptor(HidReportSize snapshot) {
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
  std::array<u8, kFerraneReportDescriptorSize> result{};
  const auto usage = std::copy_n(description.begin(), kPage, result.begin());
  usage[0] = 0x09;
  usage[1] = 0x08;
  std::copy(description.begin() + kPage, description.end(), usage + 2);
  return result;
}
