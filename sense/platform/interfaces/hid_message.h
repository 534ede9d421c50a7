// What the host and the devices of the sensing firmware say to each other: reports, asked for or not. A report begins
// with its number.
#pragma once
#include <cstring>
#include <span>

#include "common/io_status.h"

enum HidMessageType : u8 {
  kHidReport = 0,  // nobody has asked for it
  kHidSet = 0x80,
  kHidGet = 0x81,
};

struct HidHeader {
  HidMessageType type = kHidReport;
  u8 reserved = 0;
  u16 length = 0;  // of the report
  IoStatus status = IoStatus::ok;
};
static_assert(sizeof(HidHeader) == 8);

inline HidHeader hid_header(std::span<const u8> message) {
  HidHeader header;
  std::memcpy(&header, message.data(), sizeof header);
  return header;
}

// A whole message, with room for the longest answer.
struct hid_msg {
  HidHeader header;
  u8 report;
  u8 data[831];
};
static_assert(sizeof(hid_msg) == 840);
inline std::span<u8> bytes_of(hid_msg* message) { return {reinterpret_cast<u8*>(message), sizeof *message}; }

// The answer takes the place of the request, whose header this was. Returns its whole length.
inline u32 finish_answer(std::span<u8> message, HidHeader header, IoStatus status, u32 report = 1) {
  header.status = status;
  header.length = static_cast<u16>(report);
  std::memcpy(message.data(), &header, sizeof header);
  return static_cast<u32>(sizeof header) + report;
}

// The devices that the host may find, by the number of their interface.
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

// Reports that the firmware sends on kComm.
enum CommReport : u8 {
  kTransferNotice = 0x96,
  kAnnouncement = 0xF0,
  kStateChange = 0xF1,
  kWakeReason = 0xF2,
  kProbe = 0xFF
};

// An announcement: AnnouncedDevice, then blocks, each with a header.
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
// An entry of the block of properties.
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
