// Messages between the host and the devices of the sensing firmware. Each contains a report, which begins with its
// number.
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
  kCommInterfaces
};

// Reports of the firmware's own device (kComm).
enum CommReport : u8 {
  kTransferNotice = 0x96,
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
struct AnnouncedBlock {
  enum Kind : u16 { descriptor, properties, end } kind;
  u16 length;
};
// An entry in the block of properties.
struct hid_prop {
  enum Kind : u16 { property, report, value } kind;
  u16 id;
  char name[32];
};
struct StateChange {
  u8 report = kStateChange;
  u8 interface;
  u16 state;
};
struct WakeReason {
  u8 report = kWakeReason;
  u8 interface;
  u64 time;
};
#pragma pack(pop)
static_assert(sizeof(AnnouncedDevice) == 22 && sizeof(hid_prop) == 36 && sizeof(WakeReason) == 10);
