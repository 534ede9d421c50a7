// What the sound-exposure service and its host exchange.
#pragma once
#include "common/types.h"

enum ExposureProperty : u32 {
  kServiceKind,
  kExposureState,  // four characters
  kBytesPerFrame,
  kChannelCount,
  kSamplesPerSecond,
  kProcessedPackets,
  kProcessedBytes,
  kThreadPriority,
  kThreadStack,
  kWaitingPackets,
  kWaitingBytes,
  kNewLevelCount,  // how often the host was told
  kTooLoudCount,
  kManyLevelsCount,
  kWaitingLevels,  // which the host has not read yet
  kLevelSize,
  kExposureConfiguration,
  kLevels,  // how many, a zero, and these; reading takes them
  kLastLevel,
  kLostLevels,
  kLevelsPerRead,
  kMeasuredSamples,
  kDelay,        // until the microphone can be measured, ms
  kCalibration,  // dB, of type float
  kMissedPeriods,
  kDisturbedPeriods,
  kPlayedLevel,  // dB, instead of what is heard; 0: none
  kExposurePropertyCount,
};
enum ExposureCommand : u32 {
  kExposureEcho = 32,
  kBanner = 33,
  kStartMeasuring = 35,
  kStopMeasuring = 36,
  kNoExposureCommand = 37,
};
enum ExposureReport : u16 { kNewLevel = 453, kTooLoud = 454, kManyLevels = 455 };

// Times are milliseconds.
struct [[gnu::packed]] ExposureConfiguration {
  u8 tells_too_loud = 1;
  float too_loud = 100;  // dBA
  u32 hold_off = 60'000;
  u32 period = 10'000;
  u32 duration = 2'000;  // of what is measured in each period
};
static_assert(sizeof(ExposureConfiguration) == 17);

struct [[gnu::packed]] SoundLevel {
  float level;  // dBA
  u64 time;     // microseconds
};
static_assert(sizeof(SoundLevel) == 12);

struct [[gnu::packed]] ExposureEvent {
  u8 too_loud, has_lost_levels, has_many_levels;  // since the host has last read levels
  u8 zero;
  u32 type;  // 0: a new level, 1: too loud, 2: many levels wait
  float level;
  u32 waiting;
  u32 size;  // of each
  u64 time;
};
static_assert(sizeof(ExposureEvent) == 28);
