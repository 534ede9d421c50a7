// Properties and commands of "HMXApp", the service for the image as a whole, in addition to those of all services.
#pragma once
#include "common/types.h"

enum ApplicationProperty : u32 {
  kWakePinMask = 43,
  kKeepAwake = 44,                 // u32: 1 keeps the core awake, 0 lets it sleep
  kSpeakerState = 69,              // 32 bytes for each of the two speaker services
  kForwardDataToService = 70,      // u32 ID of a service, then the data for this service
  kForwardRecordsToServices = 71,  // records of 12 bytes, each beginning with the ID of its service
  kForwardCommandsToServices = 72,
  kReserved213 = 213,  // from here to kSensingDmaPowerOff: for the sensing coprocessor, except kRadioState
  kSensingMaxLatency = 214,
  kSensingDmaStatistics = 215,
  kSensingDmaHistory = 216,
  kSensingDmaPowerOn = 217,
  kRadioState = 218,
  kSensingDmaPowerOff = 219,
  kLogThreshold = 220,  // u32, number of bytes after which the log is sent to the host
  kCorePower = 221,     // u32 core (always 1), u32: 1 adds a request to keep the core awake, 0 removes one
  kReserved222 = 222,
  kReserved223 = 223,
  // u8 lowest log level while the host is awake, u8 the same while it is asleep. Both are 3 to 7, and the second must
  // not be lower than the first.
  kLogLevels = 224,
  kLogThresholdAlias = 225,
  kEndpointList = 227,  // EndpointInfo records
  kWatchdogsOff = 228,  // u32: 1 switches the watchdogs off, 0 switches them on
};

enum ApplicationCommand : u32 {
  kEcho = 0,
  kStopImageAfterDelay = 32,  // u32 seconds; kStopImageAfterDelay to kStartCpuLoad are tests
  kWakeHostAfterDelay = 33,   // u32 seconds
  kKeepDramPowered = 34,      // u32 delay, u32 duration, both in seconds
  kDrivePin = 35,  // u8 pin, u8 level; returns u64 times before and after the change, in microseconds
  kReadPin = 36,   // u8 pin
  kRunPulseMonitorTest = 37,
  // u32: bit 0 suspends all sensors, bit 1 keeps the DRAM on, bit 2 keeps the core awake
  kSelectLoadTests = 38,
  kForwardRequest = 39,  // u32 service, u32 ServiceOperation, u32 code or key, data
  kMeasureClock = 40,    // returns u64 hertz
  // Periodically keeps a service's run loop busy: u32 period, u32 duration, both in microseconds; u32 1 to mask
  // interrupts meanwhile; name of the service.
  kStartCpuLoad = 41,
  kHoldWakeLine = 42,     // u32: 1 requests that the board's chips stay awake, 0 ends this request
  kLogReadyMessage = 45,  // u8 number of times that the image logs that it is ready
  kStopImage = 121,       // payload: a text for the crash log
};
enum class ServiceOperation : u32 { get, set, call };

struct EndpointInfo {
  char name[16];
  u32 kind;
  u32 has_statistics;
  // Number of attempts to write a report, to store a report, and to send the stored reports; then the number of those
  // attempts that have failed.
  u32 written, stored, replays;
  u32 not_written, not_stored, not_replayed;
};
static_assert(sizeof(EndpointInfo) == 48);
