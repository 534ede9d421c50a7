// Commands and reports of the service "rhune", which transports messages between the radio and its clients: the host,
// and the supervisor in this image.
//
// The host controls the radio's power, and loads the radio's firmware after each kRadioNeedsFirmware. If the image is
// loaded again while the radio runs, the host must also restart the radio.
#pragma once
#include "hub/ranging/radio_message.h"

enum RadioTransportCommand : u32 {
  kRadioNoOperation = 0x20,
  kLoadRadioFirmware = 0x21,  // followed by RadioFirmware
  kRadioWillReset = 0x22,
  kSendByRoute = 0x23,       // like kSendToRadio, but kRadioRoutes determines the route of the answer
  kNotifyRadioReady = 0x24,  // another component has loaded the radio's firmware
  kSynchroniseRadio = 0x25,
  kBeginBoot = 0x26,
  kSetRadioLogMemory = 0x27,   // followed by RadioLogMemory
  kSendToRadio = 0x28,         // followed by RadioTransportRequest
  kReportClientStatus = 0x29,  // followed by RadioClientStatus
};

enum RadioTransportProperty : u32 {
  kLastTimeSync = 213,           // contains RadioTimeSync
  kRadioStatus = 220,            // the radio's status (u16), then the progress of its start (u8)
  kRadioRoutes = 222,            // read: the route of each endpoint (u8); write: RadioRoute
  kLogCapture = 223,             // u8
  kMonitoredEndpointMask = 224,  // u16: mask of the endpoints whose complete packets are sent to the host
};

// A part of the radio's firmware in the host's memory.
struct RadioSegment {
  u64 address;
  u32 unit_size;  // in bytes; each unit is a transfer of its own, or several if it is larger than 8 KB
  u32 units;
  u32 parameter;  // 24 bits, passed to the radio
  u32 unused;
};
struct RadioFirmware {
  RadioSegment segments[3];
};
static_assert(sizeof(RadioFirmware) == 72);

struct RadioLogMemory {
  u64 address, size;  // a size of 0 releases the memory
};

enum RadioRouteFlag : u8 { kToHost = 1, kToHub = 2 };
struct RadioRoute {
  u8 endpoint, route;
};

struct [[gnu::packed]] RadioTransportRequest {
  u8 endpoint = 0;
  u8 route = kToHub;  // of the answer: kToHost or kToHub; other values select the endpoint's route
  u16 timeout = 0;    // time limit in milliseconds; 0: default
  u8 length = 0;
  std::byte message[kMaxRadioMessageSize] = {};

  u64 size() const { return offsetof(RadioTransportRequest, message) + length; }
};

enum RadioReport : u16 {
  kRadioState = 224,          // u32: a RadioState
  kRadioTimeSync = 228,       // contains RadioTimeSync
  kRadioAnswer = 229,         // a message; in reports to the host, u8 endpoint and u8 length precede it
  kRadioNotification = 230,   // an event, in the same format as kRadioAnswer
  kRadioNonce = 231,          // u8: always 1; the radio has generated a nonce
  kRadioError = 232,          // u8: a RadioPacketError, u8 length, u64 value, and the packet
  kRadioPacketCopy = 233,     // u8 direction, u8 route, u8 length, and the packet
  kRadioClientChanged = 234,  // contains RadioClientStatus
};
enum RadioState : u32 { kRadioNeedsFirmware = 1, kRadioLoading = 2, kRadioRunning = 3 };

struct RadioTimeSync {  // the times of both clocks at the same moment
  u64 hub;              // in microseconds
  u64 radio;            // in ticks of the radio
};

struct [[gnu::packed]] RadioClientStatus {
  static constexpr u64 kRangingDaemonId = 'RHNE';
  u64 client;
  u8 is_open;
};
