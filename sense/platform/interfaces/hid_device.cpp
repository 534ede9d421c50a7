#include "sense/platform/interfaces/hid_device.h"

#include <algorithm>
#include <cstring>

#include "kernel/core/context.h"
#include "kernel/crash.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/interfaces/state_report.h"
#include "sense/platform/timebase.h"

u8 comm_wake_mode = kWakeByReport;
SaturatingCounter comm_failed_reports[kCommInterfaceCount];
struct hid_req_trace hid_req_trace;

namespace {
constexpr const char* comm_iface_table[kCommInterfaceCount] = {
    "comm", "multi-touch", "merva", "ferrane", "telurix", "kelsund", "optical", "vandrel"};
const hid_device* comm_devices[kCommInterfaceCount];

hid_prop property_record(const HidProperty& property) {
  hid_prop record{hid_prop::property, property.id, {}};
  std::strncpy(record.name, property.name, sizeof record.name - 1);
  return record;
}

template <typename Block>
u16 block_size(const Block& block) {
  return static_cast<u16>(std::span(block).size_bytes());
}

u32 announce(u8 interface, const hid_device& device) {
  AnnouncedDevice head{.interface = interface, .name = {}};
  std::strncpy(head.name, comm_iface_table[interface], sizeof head.name - 1);
  static hid_prop all[kMaxProperties];
  hid_prop* end = all;
  for (const HidProperty& property : device.properties.rows)
    if (property.name) *end++ = property_record(property);
  end = std::ranges::copy(device.more, end).out;
  const std::span properties(all, end);
  const DeviceAnnouncementBlock reports_head{DeviceAnnouncementBlock::descriptor, block_size(device.reports)},
      properties_head{DeviceAnnouncementBlock::properties, block_size(properties)};
  constexpr struct {
    DeviceAnnouncementBlock head{DeviceAnnouncementBlock::end, 6};
    u8 zeros[6] = {};
  } kEnd;
  const u32 has_reports = !device.reports.empty(), has_properties = !properties.empty();
  const comm_iovec parts[] = {{&head, sizeof head},
                              {&reports_head, has_reports * u32{sizeof reports_head}},
                              {device.reports.data(), block_size(device.reports)},
                              {&properties_head, has_properties * u32{sizeof properties_head}},
                              {properties.data(), block_size(properties)},
                              {&kEnd, sizeof kEnd}};
  return comm_iface_sendv(kComm, parts, std::size(parts), kSendNotification);
}
}  // namespace

bool comm_iface_known(u8 interface) { return interface < kCommInterfaceCount; }
const hid_device* comm_iface_device(u8 interface) {
  return comm_iface_known(interface) ? comm_devices[interface] : nullptr;
}

// Registers a device and announces it to the host. The service device (kComm) is not announced, since it sends the
// announcements of the others.
u32 comm_iface_register(u8 interface, const hid_device* device) {
  if (!comm_iface_known(interface)) return 2;
  comm_devices[interface] = device;
  if (tl_scm_ep_register(interface, &device->requests) != kTlRegistered) return 1;
  return interface == kComm ? 0 : announce(interface, *device);
}

void hid_req_unsupported(hid_msg* message) {
  finish_answer(bytes_of(message), message->header, IoStatus::no_device);
}

u32 hid_req_dispatch(std::span<u8> message, u32 length, const HidRequests* requests, u8 interface) {
  HidHeader header = hid_header(message);
  hid_req_record& record = hid_req_trace.records[hid_req_trace.next];
  record = {.report = message[sizeof header],
            .type = header.type,
            .status = {},
            .start = microseconds_now(),
            .end = 0,
            .interface = interface};
  const u32 answered = requests ? answer_hid_request(*requests, message, length)
                                : finish_answer(message, header, IoStatus::no_device);
  header = hid_header(message);
  record.status = header.status;
  record.end = microseconds_now();
  constexpr u32 kRecords = std::size(decltype(hid_req_trace.records){});
  hid_req_trace.next = (hid_req_trace.next + 1) % kRecords;
  hid_req_trace.count = std::min(hid_req_trace.count + 1, kRecords);
  return answered;
}

u32 comm_iface_sendv(u8 interface, const comm_iovec* report, u8 count, u32 flags) {
  constexpr u32 kMaxParts = 8, kUrgent = 7;
  HidHeader header;
  comm_iovec parts[kMaxParts + 1] = {{&header, sizeof header}};
  std::copy_n(report, count, parts + 1);
  for (u32 i = 0; i < count; ++i) header.length = static_cast<u16>(header.length + report[i].length);
  const u32 kind = flags & kUrgent ? kTlUrgent : kTlBulk;
  comm_publish_wake_reason(kind, interface);
  if (tl_scm_send(interface, parts, count + 1u, kind)) {
    ++comm_failed_reports[interface];
    return 1;
  }
  if (flags & kSendAndWakeHost && comm_wake_mode == kWakeByNotification) comm_wake_host(interface);
  return 0;
}

u32 comm_iface_send(u8 interface, const void* report, u32 length, u32 flags) {
  const comm_iovec part{report, length};
  return comm_iface_sendv(interface, &part, 1, flags);
}

u32 comm_iface_notify_state(u8 interface, u16 state) {
  if (!comm_iface_known(interface)) return 2;
  const DeviceStateChange change{.interface = interface, .state = state};
  if (!KSQ_arch_in_thread_context()) return comm_iface_send(kComm, &change, sizeof change, kSendNotification);
  static constinit StateReport states[kCommInterfaceCount];
  states[interface].send(&change, sizeof change, kSendNotification);
  return 0;
}

void comm_publish_wake_reason(u32 kind, u8 interface) {
  if (kind != kTlUrgent || comm_wake_mode == kWakeByNotification) return;
  const WakeReason reason{.interface = interface, .time = microseconds_now()};
  const HidHeader header{.length = sizeof reason};
  const comm_iovec parts[] = {{&header, sizeof header}, {&reason, sizeof reason}};
  tl_scm_send(kComm, parts, std::size(parts), kTlBulk);  // may be lost if the host does not wake up
}

void comm_wake_host(u8 interface) {
  comm_publish_wake_reason(kTlUrgent, interface);
  tl_scm_wake_host();
}
