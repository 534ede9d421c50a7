// Properties and commands of every sensor except the light sensor (light/protocol.h). Times are in microseconds (u32).
//
// To receive samples (samples.h), a client sets kLatency and then kReportInterval; the interval 0 ends this. The sensor
// serves several clients, such as the host and algorithms of the firmware, and measures at the rate that the fastest
// client needs. Each client therefore receives samples at a multiple of the sensor's interval, near the interval that
// it has requested. Reading kReportInterval returns the sensor's interval.
#pragma once
#include "common/types.h"

enum SensorProperty : u32 {
  kPoweredDown = 12,
  kRawOutput = 13,  // the clients get uncalibrated values
  kVendor = 15,     // text, like kModel
  kModel = 16,
  kChipId = 17,
  kChipVersion = 18,  // text; property 19 returns the same
  // Maximum delay of a client's samples. 0: the limits of the other clients apply, which can exceed a second. Samples
  // for the host can be up to 80 ms later, because the core fetches the samples of all sensors together.
  // A client with the latency 0 also costs power: while the host is awake, the core wakes up for each batch of samples
  // that the chip has collected for all clients, up to 100 times a second, even if the client's interval is a second.
  kLatency = 22,
  kUnusedProperty = 25,
  kSupportedRates = 33,  // table of rates in hertz
  // Whether the accelerometer may filter its samples; by default, it may. kFilterActive tells whether it does. A
  // filtered sample shows the acceleration 4 or 11 ms before the sample's time; see kSteepFilter in kinds/accel.h.
  // After the accelerometer was switched on, filtered samples are up to 9 % too large for about 15 ms.
  // The filter only runs at 800 samples a second. If the accelerometer was slower, and another client needs this rate,
  // the host's samples of the next 10 to 35 ms are missing.
  kFilterEnabled = 34,
  kIntervalCapped = 35,
  kDeliversWhenDue = 36,
  kFilterActive = 43,
  kWarmUpTime = 45,
  kClientActive = 50,        // value: u8
  kChipSampleInterval = 51,  // interval of the chip's samples, read from the chip if possible
  kChipState = 52,
  kSuspended = 53,
  kRegisterDump = 56,
  kFirstComponentCheckText = 57,
  kLastComponentCheckText = 60,
  kDeliversUncalibratedSamples = 61,
  kSupportedIntervals = 63,  // table of the supported intervals
  kBatchPeriod = 64,
  kHostRequests = 67,
  kTestMode = 80,
  kRequestedChipMode = 84,  // its meaning depends on the chip
  kUnknownSetting88 = 88,
  kModeOverride = 89,
  kVendorNumber = 90,  // value: u16
  kProductNumber = 91,
  // Read: the time between two samples of the chip. Write: the client's request for this time, which only some drivers
  // take into account.
  kSampleInterval = 92,
};

enum SensorCommand : u32 {
  kReadRegisters = 2,   // payload: SensorRegisters
  kWriteRegisters = 3,  // payload: SensorRegisters and data
  kListClients = 57,    // payload: u32 index, or nothing for all clients
};

struct [[gnu::packed]] SensorRegisters {
  static constexpr u8 kMaxCount = 128;

  u16 address;
  u8 count;
};

struct [[gnu::packed]] SensorClientInfo {
  char name[12];
  u32 secondary_interval, interval, latency;
  bool is_used, is_active;
  u8 mode;
  u8 more[17];  // specific to the sensor; the last four bytes count the core's wake-ups for this client
};
static_assert(sizeof(SensorClientInfo) == 44);

struct SensorHostRequests {  // requests of the host as a client
  u32 batch_period;
  u32 latency;  // latency for which the sensor is configured
  u32 host_latency;
  u32 host_interval;
  u32 watermark;  // number of reports after which the host is notified
};
static_assert(sizeof(SensorHostRequests) == 20);

// Values of the property kTestMode. The parameters of a mode follow it in the host's request.
enum class SensorTestMode : u32 {
  off = 0,
  deliver_to_all_clients = 1,  // clients get samples even if they are not due
  paused = 2,
  stream = 4,  // requests samples; parameter: u32 interval in microseconds, by default 10,000
  silent = 5,  // no client gets samples
  disturbed = 7,
  noise = 8,  // adds noise to samples, or replaces them by noise; parameters: u32 kind, u32 level
  host_only = 9,
  log_state_changes = 10,
  operating = 12,  // parameter: u32 mode of the chip
};
