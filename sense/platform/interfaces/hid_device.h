// The devices that the firmware provides to the host, each on its own interface. A device is constant data: its
// reports, the properties that the host sets, and the requests that it answers:
//
//   constexpr hid_device kDevice{.requests = {kRows, &kCommonRequests},
//                                .reports = kReportDescriptor,
//                                .properties = {kProperties, &property_status},
//                                .trigger = begin};
//   comm_iface_register(kOptical, &kDevice);
//   comm_iface_send(kOptical, &report, sizeof report, kSendImmediately);
#pragma once
#include <array>

#include "sense/platform/dock/packet_ring.h"
#include "sense/platform/interfaces/common_reports.h"
#include "sense/platform/interfaces/hid_requests.h"
#include "sense/platform/interfaces/properties.h"

// Results of the functions in hid_device. If such a function is null, the host's requests for it are refused.
enum HidResult : u32 { kHidDone = 0, kHidFailed = 1, kHidBadArgument = 2 };

struct hid_device {
  HidRequests requests;
  std::span<const u8> reports;          // describes the reports; see report_descriptor()
  HidProperties properties = {};        // values that the host can set
  std::span<const hid_prop> more = {};  // further reports and values that are announced by name

  u32 (*write_data)(u16 selector,
                    comm_iovec* value) = nullptr;  // writes properties that are not simple variables
  u32 (*read_data)(u16 selector, comm_iovec* value) = nullptr;
  u32 (*host_transfer)(u16 value, u64 address, u32 length) = nullptr;  // copies data from the host's memory
  u32 (*set_value)(u16 selector, u32* value) = nullptr;
  u32 (*get_value)(u16 selector, u32* value) = nullptr;
  void (*trigger)() = nullptr;           // called when the host starts the device
  void (*count)(bool clears) = nullptr;  // called before the host reads or clears the statistics
};

constexpr u32 kMaxProperties = 36;

bool comm_iface_known(u8 interface);
const hid_device* comm_iface_device(u8 interface);  // returns null if no device is registered

// Returns 0 if the device is registered and announced, 1 if the channel has refused it, and 2 if the interface is
// unknown.
u32 comm_iface_register(u8 interface, const hid_device* device);

enum comm_send_flags : u32 {
  kSendInBulk = 0,  // waits for an urgent message, or until there is enough data
  // Urgent, i.e. sent immediately; kSendImmediately and kSendEvent have the same effect.
  kSendNotification = 1,
  kSendImmediately = 2,
  kSendEvent = 4,
  kSendAndWakeHost = 8,  // like kSendInBulk; also wakes the host if comm_wake_mode is kWakeByNotification
};
u32 comm_iface_sendv(u8 interface, const comm_iovec* parts, u8 count, u32 flags);  // returns 1 on failure
u32 comm_iface_send(u8 interface, const void* report, u32 length, u32 flags);
extern SaturatingCounter comm_failed_reports[kCommInterfaceCount];
// Tells the host the new state of an interface. Returns 2 for an unknown interface. If there is no room for the report,
// an interrupt handler gets the result 1, whereas a thread's report is sent later.
u32 comm_iface_notify_state(u8 interface, u16 state);
void comm_publish_wake_reason(u32 kind, u8 interface);
void comm_wake_host(u8 interface);

extern u8 comm_wake_mode;  // a WakeMode; 0 means kWakeByReport

void hid_req_unsupported(hid_msg* message);  // answer of an interface without a device

// Answers a request in place and returns the answer's length. `requests` null: there is no device.
u32 hid_req_dispatch(std::span<u8> message, u32 length, const HidRequests* requests, u8 interface);

struct hid_req_record {
  u32 report, type;
  IoStatus status;
  u64 start, end;
  u32 interface;
};
extern struct hid_req_trace {  // the latest requests, for debugging
  hid_req_record records[20];
  u32 next, count;
} hid_req_trace;

struct HidReportSize {
  u8 id;
  u16 size;
};
// Creates the description of a device's reports in the host's format: vendor-defined usages with the size of each
// report.
template <std::size_t n>
consteval std::array<u8, 15 + 10 * n> report_descriptor(u8 usage_page, u8 usage,
                                                        const HidReportSize (&reports)[n]) {
  std::array<u8, 15 + 10 * n> bytes{};
  std::size_t at = 0;
  const auto put = [&](std::initializer_list<unsigned> items) {
    for (const unsigned item : items) bytes[at++] = static_cast<u8>(item);
  };
  put({0x06, usage_page, 0xFF, 0x95, 1, 0x15, 0, 0x26, 0xFF, 0, 0x09, usage, 0xA1, 1});
  for (const auto [id, size] : reports)
    put({0x09, id, 0x85, id, 0x76, 8u * size & 0xFF, 8u * size >> 8, 0x82, 0x22, 1});
  put({0xC0});
  return bytes;
}
