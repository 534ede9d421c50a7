// Properties and records of the sound exposure service.
#pragma once
#include "common/types.h"

enum ExposureProperty : u32 {
  kServiceKind,
  kExposureState,  // four-character code
  kBytesPerFrame,
  kChannelCount,
  kSamplesPerSecond,
  kProcessedPacketCount,
  kProcessedBytes,
  kThreadPriority,
  kThreadStackSize,
  kPendingPacketCount,
  kPendingBytes,
  kSentNewLevelReportCount,  // number of reports of new levels to the host
  kSentTooLoudReportCount,
  kSentLevelBatchReportCount,
  kUnreadLevelCount,  // number of levels that the host has not read yet
  kLevelRecordSize,
  // ExposureConfiguration. Refused with IoStatus::busy during a measurement, which the host must stop first.
  kExposureConfiguration,
  kLevels,  // number of levels, a zero, then the levels; reading removes them
  kLastLevel,
  kLostLevelCount,
  kLevelsPerRead,  // u32, largest number of levels that one read of kLevels returns; 1 until the host sets it
  kMeasuredSampleCount,
  kMicrophoneStartupDuration,  // start-up time of the microphone in ms
  // Float in dB, cannot be set: the sum of the microphone's sensitivity and calibration ('pdm0' in
  // hub/audio/microphone/protocol.h). 0 until the host has set kExposureConfiguration.
  kCalibration,
  kMissedPeriodCount,
  // Number of periods without a level because the watch played a sound, or because the chain 'hpai' was powered.
  kDisturbedPeriodCount,
  kSimulatedLevel,  // u32 in dB, replaces the measured level; 0: the measured level is used
  kExposurePropertyCount,
};
enum ExposureCommand : u32 {
  kExposureEcho = 32,
  kGetVersionText = 33,
  // Fails with `not_ready` until the host has set kExposureConfiguration. The first level also covers the time from
  // this command to the start of the next period.
  kStartMeasuring = 35,
  kStopMeasuring = 36,
  kNoExposureCommand = 37,
};
enum ExposureReport : u16 { kNewLevel = 453, kTooLoud = 454, kLevelBatch = 455 };

// Times are in milliseconds.
struct [[gnu::packed]] ExposureConfiguration {
  u8 reports_too_loud = 1;
  float too_loud = 100;  // in dBA
  u32 hold_off = 60'000;
  u32 period = 10'000;
  u32 duration = 2'000;  // measured time in each period
};
static_assert(sizeof(ExposureConfiguration) == 17);

struct [[gnu::packed]] SoundLevel {
  float level;  // in dBA
  u64 time;     // in microseconds
};
static_assert(sizeof(SoundLevel) == 12);

struct [[gnu::packed]] ExposureEvent {
  u8 too_loud, has_lost_levels, has_many_levels;  // since the host's last read
  u8 zero;
  u32 type;  // 0: a new level, 1: too loud, 2: many levels are waiting
  float level;
  u32 waiting;
  u32 size;  // size of a SoundLevel in bytes
  u64 time;
};
static_assert(sizeof(ExposureEvent) == 28);
