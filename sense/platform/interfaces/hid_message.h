// Messages between the host and the devices of the sensing firmware, in packets (sense/platform/dock/packet.h). Each
// contains a report, which begins with its number. To use a device, the host
//
// 1. waits until the device has announced itself (AnnouncedDevice); earlier requests to it get no answer,
// 2. sends the device's properties, such as calibrations (kSetDeviceProperty),
// 3. starts the device (kStartDevice), and waits for its DeviceStateChange, which most devices send only once,
// 4. selects the device's mode (kDeviceModeReportId), if it has modes. Mode 0 ends the measurement.
//
// kFerrane, kTelurix and kVandrel are started together with kOptical. Until then, the second generation refuses their
// modes with IoStatus::not_ready. The first generation accepts one mode of each device, and begins it after the start.
// A device also refuses a mode with IoStatus::not_ready while a previous request still waits.
// kKelsund of the first generation answers IoStatus::unsupported instead: before its start, and while a measurement
// starts or ends. The host has to repeat the request, also to end a measurement that has just begun.
//
// While the host sleeps, all measurements continue, and their reports wait for the host. If there is no more room, new
// reports are lost, except the latest one about each state.
#pragma once
#include <cstring>
#include <span>

#include "common/io_status.h"

enum HidMessageType : u8 {
  kHidReport = 0,  // a report that was not requested
  kHidSet = 0x80,
  kHidGet = 0x81,
};

struct HidHeader {
  HidMessageType type = kHidReport;
  u8 reserved = 0;
  u16 length = 0;  // length of the report
  IoStatus status = IoStatus::ok;
};
static_assert(sizeof(HidHeader) == 8);

inline HidHeader hid_header(std::span<const u8> message) {
  HidHeader header;
  std::memcpy(&header, message.data(), sizeof header);
  return header;
}

// A complete message with room for the longest answer.
struct hid_msg {
  HidHeader header;
  u8 report;
  u8 data[831];
};
static_assert(sizeof(hid_msg) == 840);
inline std::span<u8> bytes_of(hid_msg* message) { return {reinterpret_cast<u8*>(message), sizeof *message}; }

// Writes the answer's header in place of the request's. Returns the total length.
inline u32 finish_answer(std::span<u8> message, HidHeader header, IoStatus status, u32 report = 1) {
  header.status = status;
  header.length = static_cast<u16>(report);
  std::memcpy(message.data(), &header, sizeof header);
  return static_cast<u32>(sizeof header) + report;
}

// The numbers of the devices' interfaces.
enum CommInterface : u8 {
  kComm,
  kTouch,
  kMerva,
  kFerrane,
  kTelurix,
  kKelsund,
  kOptical,
  kVandrel,
  kCommInterfaceCount
};

// Requests to the firmware's own device (kComm), by which the host controls the other devices.
enum CommRequest : u8 {
  kSetDeviceProperty = 0xB2,  // u8 interface, u16 id from the announcement, value
  kStartDevice = 0xB4,        // u8 interface
  kSetWakeMode = 0xC1,        // WakeMode
};
// Request to kMerva, kFerrane, kTelurix, kKelsund or kVandrel: u8 mode.
constexpr u8 kDeviceModeReportId = 0x00;

// When the host receives reports that are not urgent, such as the continuous heart rate. Hosts that wait for these
// reports need kWakeByNotification.
enum WakeMode : u8 {
  kWakeByReport = 1,  // together with the next urgent report, or when many are waiting; this is the default
  // Immediately, if the host should wake up for them. In the second generation, this also keeps the DMA controller
  // powered from the time when the host announces a ring (sense/platform/dock/host_ring.h), even while nothing is sent.
  kWakeByNotification = 2,
};

// Reports of the firmware's own device.
enum CommReport : u8 {
  kTransferNotification = 0x96,
  kAnnouncement = 0xF0,
  kStateChange = 0xF1,
  kWakeReason = 0xF2,
  kProbe = 0xFF
};

// An announcement consists of AnnouncedDevice and several blocks with headers.
#pragma pack(push, 1)
struct AnnouncedDevice {
  u8 report = kAnnouncement;
  u16 one = 1;
  u8 interface;
  char name[16];
  u16 reserved = 0;
};
struct DeviceAnnouncementBlock {
  enum Kind : u16 { descriptor, properties, end } kind;
  u16 length;
};
// An entry in the block of properties.
struct hid_prop {
  enum Kind : u16 { property, report, value } kind;
  u16 id;
  char name[32];
};
struct DeviceStateChange {
  u8 report = kStateChange;
  u8 interface;
  u16 state;  // 0: the device works, otherwise it does not
};
// Sent for each urgent report, such as a touch, unless the host has selected kWakeByNotification. It usually arrives
// after that report.
struct WakeReason {
  u8 report = kWakeReason;
  u8 interface;  // of the urgent report
  u64 time;      // in microseconds
};
#pragma pack(pop)
static_assert(sizeof(AnnouncedDevice) == 22 && sizeof(hid_prop) == 36 && sizeof(WakeReason) == 10);
