// What the service "rhune" is asked and says. It carries messages between the radio and its clients: the host, and the
// supervisor in this image.
#pragma once
#include "hub/ranging/radio_message.h"

enum RadioTransportCommand : u32 {
  kRadioNothing = 0x20,
  kLoadRadio = 0x21,  // RadioFirmware
  kRadioWillReset = 0x22,
  kSendByRoute = 0x23,   // as kSendToRadio, but without a route
  kRadioIsReady = 0x24,  // somebody else has loaded it
  kSynchroniseRadio = 0x25,
  kBeginBoot = 0x26,
  kSetRadioLog = 0x27,   // RadioLogMemory
  kSendToRadio = 0x28,   // RadioTransportRequest
  kTellOfClient = 0x29,  // RadioClientStatus
};

enum RadioTransportProperty : u32 {
  kLastTimeSync = 213,  // RadioTimeSync
  kRadioStatus = 220,   // u16 as the radio has it, u8 how far it is
  kRadioRoutes = 222,   // u8 for each endpoint; set: RadioRoute
  kLogCapture = 223,    // u8
  kMonitorMask = 224,   // u16: endpoints whose packets the host wants to see whole
};

// A part of the radio's firmware in the host's memory.
struct RadioSegment {
  u64 address;
  u32 unit_size;  // bytes
  u32 units;
  u32 parameter;  // 24 bits, for the radio
  u32 unused;
};
struct RadioFirmware {
  RadioSegment segments[3];
};
static_assert(sizeof(RadioFirmware) == 72);

struct RadioLogMemory {
  u64 address, size;  // size 0: none any more
};

enum RadioRoutes : u8 { kToHost = 1, kToHub = 2 };
struct RadioRoute {
  u8 endpoint, route;
};

struct [[gnu::packed]] RadioTransportRequest {
  u8 endpoint = 0;
  u8 route = kToHub;  // of the answer; others: as the endpoint's
  u16 patience = 0;   // milliseconds; 0: as usual
  u8 length = 0;
  std::byte message[kLongestRadioMessage] = {};

  u64 size() const { return offsetof(RadioTransportRequest, message) + length; }
};

enum RadioReport : u16 {
  kRadioState = 224,     // u32 RadioState
  kRadioTimeSync = 228,  // RadioTimeSync
  kRadioAnswer = 229,    // a message; for the host behind u8 endpoint, u8 length
  kRadioNews = 230,      // the same
  kRadioNonce = 231,     // u8 1
  kRadioError = 232,     // RadioErrorRecord
  kRadioMonitor = 233,   // u8 direction, u8 route, u8 length, the packet
  kRadioClient = 234,    // RadioClientStatus
};
enum RadioState : u32 { kRadioWantsFirmware = 1, kRadioLoads = 2, kRadioWorks = 3 };

struct RadioTimeSync {  // the same moment
  u64 hub;              // microseconds
  u64 radio;            // its ticks
};

struct [[gnu::packed]] RadioClientStatus {
  static constexpr u64 kDaemon = 'RHNE';
  u64 client;
  u8 is_open;
};
