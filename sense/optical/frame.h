// An optical frame: the front end's measurements at one time, the wrist's movement, and the circumstances, such as the
// temperature and the running algorithms. Gain control and the algorithms use it, and the host receives it in the same
// format: sections with a head and records of one type.
#pragma once
#include "common/types.h"

enum FrameSectionKind : u8 {
  kSampleSection = 0,
  kMotionSection = 1,
  kTemperatureSection = 4,
  kLightPowerSection = 6,
  kSecondGenerationSampleCodeSection = 7,
  kFirstGenerationSampleCodeSection = 8,
  kFrameContextSection = 9,
};

// Status bits of a frame, stored in its first sample.
enum FrameStatus : u16 {
  kFrameConfigurationApplied = 0x0001,  // the front end has applied a new configuration
  kFrameRestarted = 0x0002,             // the front end has lost its state
  kFrameUnstable = 0x0004,
  kFrameStartsHeartRateMode = 0x0008,  // first frame of a heart-rate mode
  kFrameEndsHeartRateMode = 0x0010,
  kFrameHasMotion = 0x0020,
  kFrameIsReplayed = 0x0040,
  kFrameIsForAlgorithm = 0x0080,  // selected for an algorithm, which gets only the frames that it needs
  kFrameHasMotionVariance = 0x0100,
  // Like kFrameConfigurationApplied, for the second of the front end's two measuring units (second generation only).
  kFrameSecondResourceConfigured = 0x0200,
  kFrameStartsFerraneMode = 0x0400,
  kFrameEndsFerraneMode = 0x0800,
  kFrameStartsVandrelMode = 0x1000,
  kFrameEndsVandrelMode = 0x2000,
};

// Returns which modes run after a frame with this status. `modes` and the result contain the flag kFrameStarts... of
// each running mode.
constexpr u32 running_modes_after_frame(u32 modes, u32 status) {
  constexpr u32 kBegins = kFrameStartsHeartRateMode | kFrameStartsFerraneMode | kFrameStartsVandrelMode;
  static_assert(kBegins << 1 == (kFrameEndsHeartRateMode | kFrameEndsFerraneMode | kFrameEndsVandrelMode));
  return (modes | (status & kBegins)) & ~(status >> 1);
}

enum SampleStatus : u16 {
  kSampleValid = 0x0000,
  kSampleUnreliable = 0x0001,
  kSampleMissing = 0x0002,  // the configuration does not contain this sample
  kSampleSaturated = 0x0004,
  kSampleClipped = 0x0008,
};

// Status bits that the algorithms return to the frame handler.
enum FrameOutcome : u16 {
  kOutcomeSpotMeasurement = 0x0004,
  kOutcomeWaiting = 0x0008,
  kOutcomeUpdatesMotionVariances = 0x0010,
  kOutcomeContinuousMeasurement = 0x0020,
  kOutcomeResetsMagnitudeVariance = 0x0040,
  kOutcomeSkipped = 0x0200,
};

#pragma pack(push, 1)
struct FrameSection {
  u8 kind;
  u32 number;  // number of the frame
  u64 time;
  u32 length;  // total size of the records, in bytes
  u8 tag = 0;  // a copy of OpticalSettings::report_tag
  u8 count;    // number of records
};
static_assert(sizeof(FrameSection) == 19);

struct OpticalSample {
  u16 rate = 0;                // samples per second
  u16 status = 0;              // FrameStatus
  u16 flags = kSampleMissing;  // SampleStatus
  u8 slot = 0;                 // the chip's slot that made the measurement
  // Bit masks of the measurement's photodiode input and of its LED, with one set bit each. In the second generation,
  // the LED is first.
  u16 selections[2] = {};
  u16 current = 0;  // code of the LED's current
  // `pair`: bit mask of the photodiodes that are connected to the photodiode input in `selections`. `mark`: in the
  // first generation, the kind of measurement; in the second one, whether the LED needs the external supply.
  u8 pair = 0, mark = 0;
  u8 gain = 0;  // factor of the amplification
  s32 offset = 0;
  u8 type = 0;
  // The first generation measures `value` with the LED off and `second_value` with the LED on, the second generation
  // the other way round.
  // The second generation monitors skin contact with modulated light (`type` 12). Both values are then the same: a
  // quarter of the light that returns, without daylight.
  s32 value = 0;
  u8 second_type = 0;
  s32 second_value = 0;
};
static_assert(sizeof(OpticalSample) == 30);

enum MotionStatus : u16 { kMotionValid = 0, kMotionNotRequested = 2, kMotionMissing = 4, kMotionOff = 8 };
// The first record of a frame describes the wrist's recent movement with variances in 1/2^24 g^2: `x` is the largest
// variance of an axis, `y` that of the acceleration's magnitude, and `z` is 0. All others are samples.
struct MotionSample {
  u8 present = 0;
  u16 status = 0;
  u16 rate = 0;
  s32 x = 0, y = 0, z = 0;  // of a sample: in 1/65536 g
};
static_assert(sizeof(MotionSample) == 17);

struct FrameContext {
  u16 outcome = 0;  // FrameOutcome
  // Bit masks of the running algorithms and of the enabled modes. The number of a mode's bit is its
  // `optical_alg_mode::key`.
  u32 running = 0, enabled = 0;
  u8 flags = 0;
  u32 gain_flags = 0;  // GainFlags
  u8 missing[3] = {};  // for each OpticalAlgorithmGroup; 1: a requested measurement is not made
  u16 rates[3] = {};
  u8 reserved[3] = {};
};
static_assert(sizeof(FrameContext) == 27);
enum GainFlags : u32 { kGainSettling = 1 << 22, kLightCheckBusy = 3 << 24 };

template <u32 samples>
struct FrameSampleCodes {
  u8 zero = 0, one = 1;
  u64 requests = 0;  // bit mask of all requests of the algorithms; the arbiter defines its bits
  u8 count = 0;
  u16 codes[samples];  // code of each sample: its measurement and photodiode
};
constexpr u16 kNoSampleCode = 0xFFFF;

template <u32 samples, u32 motions>
struct OpticalFrameData {
  static constexpr u32 kMaxSamples = samples, kMaxMotionSamples = motions;

  FrameSection sample_section;
  OpticalSample sample[samples];
  FrameSection motion_section;
  MotionSample motion[motions];
  FrameSection context_section;
  FrameContext context;
  FrameSection sample_code_section;
  FrameSampleCodes<samples> sample_codes;
};

struct LightPower {
  u32 power[6];  // power of an LED, in 1/128 of the unit of the watch's calibration (PowerCalibration)
  u16 measurement[6];
  u16 count;
};

// A frame of the first generation's front end.
struct OpticalFrame : OpticalFrameData<36, 9> {
  FrameSection temperature_section;
  s32 temperature;  // in 1/128 degree
  FrameSection power_section;
  LightPower power;
};
static_assert(sizeof(OpticalFrame) == 1499);

using SecondGenerationFrame = OpticalFrameData<20, 2>;
static_assert(sizeof(SecondGenerationFrame) == 788);
#pragma pack(pop)

extern const bool kLitValueIsFirst;
extern const float kLightPerAdcCount;  // light per count at gain 1
inline s32 lit_value(const OpticalSample& sample) {
  return kLitValueIsFirst ? sample.value : sample.second_value;
}
inline s32 dark_value(const OpticalSample& sample) {
  return kLitValueIsFirst ? sample.second_value : sample.value;
}
inline u16 led_mask(const OpticalSample& sample) { return sample.selections[!kLitValueIsFirst]; }
inline u16 photodiode_mask(const OpticalSample& sample) { return sample.selections[kLitValueIsFirst]; }
