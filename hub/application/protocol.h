// What the host asks of the service for the image as a whole, "HMXApp", besides what all services understand.
#pragma once
#include "common/types.h"

enum ApplicationProperty : u32 {
  kWakeLine = 43,
  kKeepAwake = 44,      // u32
  kSpeakerState = 69,   // of two services, 32 bytes each
  kRoutedData = 70,     // u32 service, data
  kRoutedRecords = 71,  // of 12 bytes, each begins with its service
  kRoutedCommands = 72,
  kSensingStart = 213,  // these belong to the sensing coprocessor
  kSensingState1 = 214,
  kSensingState2 = 215,
  kSensingState3 = 216,
  kSensingSetting1 = 217,
  kRadioState = 218,
  kSensingSetting2 = 219,
  kLogThreshold = 220,  // u32, bytes that wait until the host gets them
  kCorePower = 221,     // u32 1, u32 on; counted
  kReserved222 = 222,
  kReserved223 = 223,
  kLogLevels = 224,  // u8 awake, u8 asleep
  kLogThresholdToo = 225,
  kEndpointList = 227,  // ApplicationEndpoint records
  kWatchdogsOff = 228,  // u32
};

enum ApplicationCommand : u32 {
  kEcho = 0,
  kStopLater = 32,      // u32 seconds; these are tests
  kWakeHostLater = 33,  // u32 seconds
  kHoldDram = 34,       // u32 seconds until then, u32 seconds
  kDrivePin = 35,       // u8 pin, u8 level; answers u64 before, u64 after, in microseconds
  kReadPin = 36,        // u8 pin
  kTestPulse = 37,
  kStress = 38,        // u32: bit 0 suspends all sensors, 1 keeps the DRAM on, 2 the core
  kAskOther = 39,      // u32 service, u32 AskedOperation, u32 code or key, data
  kMeasureClock = 40,  // answers u64 hertz
  kSpin = 41,          // u32 period, u32 duration, u32 masked, the name of a service: loads its run loop
  kHoldWakeLine = 42,  // u32 on
  kSayReady = 45,      // u8 how often
  kStopImage = 121,    // a text
};
enum class AskedOperation : u32 { get, set, call };

struct ApplicationEndpoint {
  char name[16];
  u32 kind;
  u32 has_statistics;
  u32 written, kept, replays;  // attempts
  u32 not_written, not_kept, not_replayed;
};
static_assert(sizeof(ApplicationEndpoint) == 48);
