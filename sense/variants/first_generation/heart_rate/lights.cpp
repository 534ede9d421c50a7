#include "sense/heart_rate/algorithms/lights.h"

namespace {
constexpr ChannelSampleCodes kTachogramChannelCodes[] = {{4, 5}, {9, 10}, {14, 15}, {19, 16}};
constexpr ChannelSampleCodes kBandPassChannelCodes[] = {{9, 10}, {16, 19}};
constexpr ChannelSampleCodes kDrosselChannelCodes[] = {{9, 10}, {16, 19}, {1, 2}, {3, 0}};
// The channels in the records for the host. Existing host tools expect exactly these lists, in which each band-pass
// channel occurs twice, and the two samples of Drossel's second channel are swapped.
constexpr ChannelSampleCodes kRecordedBandPassChannelCodes[] = {{9, 10}, {9, 10}, {16, 19}, {16, 19}};
constexpr ChannelSampleCodes kRecordedDrosselChannelCodes[] = {{9, 10}, {19, 16}, {1, 2}, {3, 0}};
constexpr AlgorithmLights kDrosselLights{.channels = kDrosselChannelCodes,
                                         .measurements = 1 << 2 | 1 << 4,
                                         .slow = 0x0004'0004'0000'0004,
                                         .fast = 0x0010'0010'0000'0010,
                                         .recorded = kRecordedDrosselChannelCodes};
}  // namespace

constinit const AlgorithmLights kTachogramLights{.channels = kTachogramChannelCodes,
                                                 .measurements = 1 << 1 | 1 << 2 | 1 << 3 | 1 << 4,
                                                 .slow = 0x0004'0004'0000'0008,
                                                 .fast = 0x0010'0010'0000'0020};
constinit const AlgorithmLights kBandPassLights{.channels = kBandPassChannelCodes,
                                                .measurements = 1 << 2 | 1 << 4,
                                                .slow = 0x0004'0004'0000'0004,
                                                .fast = 0x0010'0010'0000'0010,
                                                .recorded = kRecordedBandPassChannelCodes};
constinit const bool kMustRoundFilteredMotion = false;
const AlgorithmLights& drossel_lights() { return kDrosselLights; }
