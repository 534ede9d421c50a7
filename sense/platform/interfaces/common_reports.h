// Reports that all devices support. kCommonRequests answers them under their usual numbers. A device that uses another
// number calls the functions directly.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kCommonRequests;

void hid_report_fw_version(hid_msg* message);
void hid_report_zero5(hid_msg* message);
void hid_report_zero12(hid_msg* message);
void hid_report_power_hold(hid_msg* message);
void hid_report_timebase(hid_msg* message);
void hid_report_power_stats(hid_msg* message);
void hid_report_probe_enable(hid_msg* message);
void hid_report_text_info(hid_msg* message);

struct PerformanceProbeSetting {
  u8 on, probe;
};
IoStatus enable_performance_probe(const PerformanceProbeSetting& setting);
// Switches a performance probe through the service device, whose answer is as long as the request. All other devices
// use kCommonRequests and answer with only the report's number.
constexpr HidRequest kProbeRequestWithLongAnswer{
    0xD8, {}, writes<enable_performance_probe>(), nullptr, kRequestLengthForSet};

// A memory block that the host can read. Only the part that fits into one answer is sent. A SET with the data byte
// kClearConfirmationValue calls `action`.
struct hid_blob {
  void* bytes;
  u32 length;
  void (*action)(hid_msg* message, const hid_blob* blob);
};
void hid_report_blob(hid_msg* message, const hid_blob* blob);
void clear_hid_blob(hid_msg* message, const hid_blob* blob);  // an action that clears the block
