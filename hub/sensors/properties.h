// What the host and other services can ask of every sensor and set, besides the report interval. Intervals and the like
// are microseconds as u32.
#pragma once
#include "common/types.h"

enum SensorProperty : u32 {
  kPoweredDown = 12,
  kRawOutput = 13,  // as the chip measures
  kVendor = 15,     // texts
  kModel = 16,
  kChipId = 17,
  kChipVersion = 18,  // a text, also as 19
  kLatency = 22,      // how late a client may get its samples
  kNothing = 25,
  kRates = 33,  // a table: hertz
  kFilterEnabled = 34,
  kIntervalCapped = 35,
  kDeliversWhenDue = 36,
  kFilterActive = 43,
  kWarmUpTime = 45,
  kClientActive = 50,  // u8
  kChipInterval = 51,  // as the chip says
  kChipState = 52,
  kSuspended = 53,
  kRegisterDump = 56,
  kFirstCheckText = 57,
  kLastCheckText = 60,
  kDataFlow = 61,
  kIntervals = 63,  // a table
  kBatchPeriod = 64,
  kHostRequests = 67,
  kTestMode = 80,
  kModeRequest = 84,  // what it means depends on the chip
  kSetting88 = 88,
  kModeOverride = 89,
  kVendorNumber = 90,  // u16
  kProductNumber = 91,
  kSampleInterval = 92,  // set: the client's secondary interval
};

enum SensorCommand : u32 {
  kReadRegisters = 2,   // SensorRegisters
  kWriteRegisters = 3,  // the same, and data
  kListClients = 57,    // u32 which, or nothing for all
};

struct [[gnu::packed]] SensorRegisters {
  static constexpr u8 kMost = 128;

  u16 address;
  u8 count;
};

struct [[gnu::packed]] SensorClientInfo {
  char name[12];
  u32 secondary_interval, interval, latency;
  bool is_used, is_active;
  u8 mode;
  u8 more[17];  // the sensor's own; the last four: how often it woke the core, u32
};
static_assert(sizeof(SensorClientInfo) == 44);

struct SensorHostRequests {  // of the host, as its client
  u32 batch_period;
  u32 latency;  // of the sensor
  u32 host_latency;
  u32 host_interval;
  u32 watermark;  // so many reports ring the host's bell once
};
static_assert(sizeof(SensorHostRequests) == 20);

enum class SensorTestMode : u32 {
  off = 0,
  to_all = 1,  // clients get samples whether due or not
  paused = 2,
  stream = 4,  // u32 interval, or 10 ms
  silent = 5,  // nobody is a client
  perturbed = 7,
  noise = 8,  // u32 kind, u32 level
  host_only = 9,
  logged = 10,     // changes of state
  operating = 12,  // u32 mode of the chip
};
