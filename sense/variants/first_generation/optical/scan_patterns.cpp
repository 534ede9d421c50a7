#include "sense/variants/first_generation/optical/scan_patterns.h"

#include <algorithm>

#include "kernel/crash.h"

using namespace std::string_view_literals;

const OpticalMeasurement kOpticalMeasurements[kMeasurementCount] = {
    {0, 15, 0, {1, 1, 1, 1}}, {1, 4, 1, {1, 1, 1, 1}},  {2, 5, 1, {1, 1, 1, 1}},  {3, 6, 1, {1, 1, 1, 1}},
    {4, 7, 1, {1, 1, 1, 1}},  {5, 0, 1, {1, 1, 1, 1}},  {6, 1, 1, {1, 1, 1, 1}},  {7, 2, 1, {1, 1, 1, 1}},
    {8, 3, 1, {1, 1, 1, 1}},  {9, 0, 0, {1, 1, 1, 1}},  {10, 1, 0, {1, 1, 1, 1}}, {11, 2, 0, {1, 1, 1, 1}},
    {12, 3, 0, {1, 1, 1, 1}}, {13, 5, 0, {2, 1, 1, 1}}, {14, 6, 0, {2, 0, 0, 0}}, {15, 7, 0, {2, 0, 0, 0}},
    {1, 4, 0, {1, 1, 1, 1}},  {2, 5, 0, {1, 1, 1, 1}},  {5, 0, 0, {1, 1, 1, 1}},  {6, 1, 0, {1, 1, 1, 1}},
    {7, 2, 0, {1, 1, 1, 1}},  {8, 3, 0, {1, 1, 1, 1}},  {13, 4, 0, {1, 1, 1, 1}}, {5, 4, 0, {12, 0, 12, 0}},
    {15, 1, 0, {1, 1, 1, 1}}, {14, 3, 0, {1, 1, 1, 1}}, {1, 15, 0, {0, 0, 0, 0}}, {3, 15, 0, {0, 0, 0, 0}},
};

namespace {
constexpr u8 kPhotodiodeSelections[kMeasurementCount] = {
    0xFF, 0x3F, 0x6F, 0xCF, 0x9F, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
    0x11, 0x11, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xAA, 0x55, 0xFF, 0xFF, 0x00, 0x00};

constexpr u32 kRequestKeys[kScanPatternCount] = {
    0x2,     0x8002,  0x382,   0x4383,  0x342,   0x4343,  0x8010,  0xC011,  0x8004,  0xC005,
    0x8020,  0xC021,  0x8008,  0xC009,  0x20002, 0x24003, 0x20010, 0x24011, 0x20004, 0x24005,
    0x20020, 0x24021, 0x20008, 0x24009, 0x10002, 0x14003, 0x10010, 0x14011, 0x10004, 0x14005,
    0x10020, 0x14021, 0x10008, 0x14009, 0x0,     0x4003,  0xC003,  0x4001,  0x2000,  0x10,
    0x4011,  0x390,   0x4391,  0x350,   0x4351,  0x4,     0x4005,  0x384,   0x4385,  0x344,
    0x4345,  0x20,    0x4021,  0x3A0,   0x43A1,  0x360,   0x4361,  0x8,     0x4009,  0x388,
    0x4389,  0x348,   0x4349,  0x380,   0x4381,  0x340,   0x4341,  0x80000, 0x1F80};
constexpr u8 kPatternConfigurations[kScanPatternCount] = {
    0,  0,  1,  27, 2,  29, 7,  8,  9,  10, 11, 12, 13, 14, 3,  4,  3,  4,  3,  4,  3,  4,  3,
    4,  5,  6,  3,  4,  5,  6,  3,  4,  5,  6,  15, 16, 16, 16, 17, 18, 19, 26, 27, 26, 27, 20,
    21, 26, 27, 28, 29, 22, 23, 26, 27, 26, 27, 24, 25, 26, 27, 28, 29, 26, 27, 28, 29, 30, 31};

// Lists of measurements that several configurations use.
constexpr auto kGreenMeasurements = "\0\1\2\3\4"sv, kGreenAndContinuousMeasurements = "\0\1\2\3\4\27"sv,
               kAllMeasurements = "\0\1\2\3\4\27\26\30\31"sv,
               kGreenAndSkinMeasurements = "\0\1\2\3\4\26\30\31"sv;
constexpr auto kGreenPairMeasurements = "\0\32\2\33\4"sv,
               kGreenPairAndContinuousMeasurements = "\0\32\2\33\4\27"sv,
               kGreenPairAndAllSlowMeasurements = "\0\32\2\33\4\27\26\30\31"sv,
               kGreenPairAndSkinMeasurements = "\0\32\2\33\4\26\30\31"sv;
constexpr auto kMeasurementsWithInfraredLed0 = "\0\1\2\3\4\5\11\7"sv,
               kMeasurementsWithInfraredLed1 = "\0\1\2\3\4\6\12\10"sv,
               kMeasurementsWithInfraredLed2 = "\0\1\2\3\4\5\13\7"sv,
               kMeasurementsWithInfraredLed3 = "\0\1\2\3\4\6\14\10"sv;
constexpr auto kMeasurementsWithInfraredLeds0And1 = "\0\5\11\7\6\12\10"sv,
               kMeasurementsWithInfraredLeds2And3 = "\0\5\13\7\6\14\10"sv, kFlickerMeasurements = "\0"sv;

constexpr auto kFourPatternsInTurn = "01230123012301230123012301230123"sv,
               kFirstPatternEveryFourthFrame = "01110111011101110111011101110111"sv,
               kFirstPatternEvery32ndFrame = "01111111111111111111111111111111"sv,
               kFirstPatternEveryEighthFrame = "01111111"sv;

constexpr OpticalConfiguration kOpticalConfigurations[] = {
    {8, "0", {"\0\27"sv}},
    {256,
     kFourPatternsInTurn,
     {kMeasurementsWithInfraredLed0, kMeasurementsWithInfraredLed1, kMeasurementsWithInfraredLed2,
      kMeasurementsWithInfraredLed3}},
    {256,
     kFourPatternsInTurn,
     {kGreenMeasurements, kMeasurementsWithInfraredLeds0And1, kFlickerMeasurements,
      kMeasurementsWithInfraredLeds2And3}},
    {256, kFirstPatternEveryFourthFrame, {kGreenAndContinuousMeasurements, kGreenMeasurements}},
    {256,
     "01112111211121112111211121112111",
     {kAllMeasurements, kGreenMeasurements, kGreenAndContinuousMeasurements}},
    {64, "00000000", {kGreenAndContinuousMeasurements}},
    {64, kFirstPatternEveryEighthFrame, {kAllMeasurements, kGreenAndContinuousMeasurements}},
    {256, kFirstPatternEvery32ndFrame, {kGreenPairAndContinuousMeasurements, kGreenPairMeasurements}},
    {256, kFirstPatternEvery32ndFrame, {kGreenPairAndAllSlowMeasurements, kGreenPairMeasurements}},
    {64, kFirstPatternEveryEighthFrame, {kGreenPairAndContinuousMeasurements, kGreenPairMeasurements}},
    {64, kFirstPatternEveryEighthFrame, {kGreenPairAndAllSlowMeasurements, kGreenPairMeasurements}},
    {256, kFirstPatternEvery32ndFrame, {kGreenAndContinuousMeasurements, kGreenMeasurements}},
    {256, kFirstPatternEvery32ndFrame, {kAllMeasurements, kGreenMeasurements}},
    {64, kFirstPatternEveryEighthFrame, {kGreenAndContinuousMeasurements, kGreenMeasurements}},
    {64, kFirstPatternEveryEighthFrame, {kAllMeasurements, kGreenMeasurements}},
    {0, "", {}},
    {8, "01", {"\0\26\30\27"sv, "\0\26\31\27"sv}},
    {256,
     "0123",
     {"\0\22\23\24\25\20\17\15\16"sv, "\0\11\12\13\14\20\15\16\17"sv, "\0\22\23\24\25\20\16\17\15"sv,
      "\0\11\12\13\14\20\21"sv}},
    {256, "0", {kGreenPairMeasurements}},
    {256, kFirstPatternEvery32ndFrame, {kGreenPairAndSkinMeasurements, kGreenPairMeasurements}},
    {64, "0", {kGreenPairMeasurements}},
    {64, kFirstPatternEveryEighthFrame, {kGreenPairAndSkinMeasurements, kGreenPairMeasurements}},
    {256, "0", {kGreenMeasurements}},
    {256, kFirstPatternEvery32ndFrame, {kGreenAndSkinMeasurements, kGreenMeasurements}},
    {64, "0", {kGreenMeasurements}},
    {64, kFirstPatternEveryEighthFrame, {kGreenAndSkinMeasurements, kGreenMeasurements}},
    {256,
     "0123",
     {kMeasurementsWithInfraredLed0, kMeasurementsWithInfraredLed1, kMeasurementsWithInfraredLed2,
      kMeasurementsWithInfraredLed3}},
    {256,
     "01234563456345634123456345634563",
     {"\0\1\2\3\4\5\11\7\26"sv, "\0\1\2\3\4\6\12\10\30"sv, "\0\1\2\3\4\5\13\7\31"sv,
      kMeasurementsWithInfraredLed3, kMeasurementsWithInfraredLed0, kMeasurementsWithInfraredLed1,
      kMeasurementsWithInfraredLed2}},
    {256,
     "0123",
     {kGreenMeasurements, kMeasurementsWithInfraredLeds0And1, kFlickerMeasurements,
      kMeasurementsWithInfraredLeds2And3}},
    {256,
     "01234123412341235123412341234123",
     {"\0\1\2\3\4\30\31\26"sv, kMeasurementsWithInfraredLeds0And1, kFlickerMeasurements,
      kMeasurementsWithInfraredLeds2And3, kGreenMeasurements, "\0\1\2\3\4\30\31"sv}},
    {256, "00000000000000000000000000000000", {"\32\32\32\32\32\32\32\32\32"sv}},
    {256,
     "01234563012345630123456301234563",
     {"\0\1\2\3\4\5\11\7\26"sv, "\0\1\2\3\4\6\12\10\30"sv, "\0\1\2\3\4\5\13\7\31"sv,
      kMeasurementsWithInfraredLed3, kMeasurementsWithInfraredLed0, kMeasurementsWithInfraredLed1,
      kMeasurementsWithInfraredLed2},
     true},
};
static_assert(std::size(kOpticalConfigurations) == 32);

u32 find(u32 key) { return static_cast<u32>(std::ranges::find(kRequestKeys, key) - kRequestKeys); }

// Finds the pattern for a request in the short form, in which one bit stands for a set of lights.
u32 find_pattern_by_short_key(u32 key) {
  constexpr struct { u32 bit, lights; } kForms[] = {{0x4'0000, 0x380}, {0x10'0000, 0x340}};
  for (const auto& [bit, lights] : kForms) {
    if (!(key & bit)) continue;
    const u32 others = key & ~bit;
    if (others & lights && find(others) < kScanPatternCount) return find(others);
    return find(others | lights);
  }
  return kScanPatternCount;
}

u32 find_scan_pattern(u64 requests) {
  constexpr u32 kContent = 0x3F'FFFF;
  const u32 key = static_cast<u32>(requests) & kContent, index = find_pattern_by_short_key(key);
  return index == kScanPatternCount ? find(key) : index;
}

u32 rate(u32 group, u64 requests, bool flag, u32 first) {
  constexpr u32 kRates = 0x1FF;
  if (!(requests >> first & kRates)) return 0;
  const auto has = [&](u32 bit) { return requests >> (first + bit) & 1; };
  const bool is_heart = group == 0, is_skin = group == 1, is_vandrel = group == 2;
  if ((has(4) && is_heart) || (has(8) && is_heart && flag) || (has(7) && is_vandrel)) return 256;
  if (has(3) && is_heart) return 128;
  const bool is_second = first == 48;
  if ((has(2) && is_heart) || (is_second && has(6) && is_vandrel)) return 64;
  if (has(1) && is_heart) return 32;
  if ((has(0) && is_heart) || (has(5) && is_skin) || (!is_second && has(6) && is_vandrel)) return 8;
  return 0;
}
}  // namespace

u8 OpticalConfiguration::photodiode_selection(u32 measurement) const {
  return selects_all ? 0xFF : kPhotodiodeSelections[measurement];
}

bool has_scan_pattern(u64 requests) { return find_scan_pattern(requests) != kScanPatternCount; }
u32 scan_pattern_for(u64 requests) {
  const u32 index = find_scan_pattern(requests);
  if (index == kScanPatternCount)
    KSQ_abort("[optical_hw_arbiter]: failed to get scan pattern idx (invalid request key 0x%llx)",
              static_cast<unsigned long long>(requests));
  return index;
}

u32 configuration_index(u32 pattern) { return kPatternConfigurations[pattern]; }
const OpticalConfiguration& configuration_for_pattern(u32 pattern) {
  return kOpticalConfigurations[configuration_index(pattern)];
}

u32 hw_arbiter_rate(u32 group, u64 requests, bool flag) { return rate(group, requests, flag, 32); }
u32 hw_arbiter_rate2(u32 group, u64 requests, bool flag) { return rate(group, requests, flag, 48); }
