// Made by tools/make_fall_ratios, not by hand.
// Rule: strengths of other impacts fall off exponentially, those of falls follow a gamma distribution; so the ratio is
// c b^p e^(g b). The first four ratios of an axis are known, and give c, p and g. For the jerk p is the same, and the
// ratio is 1 at 12,000 g a second. The stop on the ground has a known first and twelfth ratio, between and behind which
// each is the same part of the one before; those of the unrest are all known.
#include "hub/motion/fall/ratios.h"

// clang-format off
constinit const FallRatios kFallRatios = {
    .peak = {0.0000f, 0.0064f, 0.0185f, 0.0355f, 0.0576f, 0.0853f, 0.1191f, 0.1597f, 0.2081f, 0.2651f, 0.3317f, 0.4093f,
     0.4990f, 0.6024f, 0.7211f, 0.8569f, 1.0119f},
    .peak_jerk = {0.0779f, 0.1071f, 0.1389f, 0.1729f, 0.2092f, 0.2474f, 0.2874f, 0.3292f, 0.3726f, 0.4176f, 0.4641f, 0.5120f,
     0.5613f, 0.6119f, 0.6638f, 0.7170f, 0.7713f, 0.8268f, 0.8835f, 0.9412f, 1.0000f, 1.0599f, 1.1207f, 1.1826f,
     1.2455f, 1.3093f, 1.3741f, 1.4398f, 1.5064f, 1.5739f, 1.6422f, 1.7114f, 1.7815f, 1.8524f, 1.9241f, 1.9966f,
     2.0699f, 2.1440f, 2.2189f, 2.2945f, 2.3708f, 2.4480f, 2.5258f, 2.6043f, 2.6836f, 2.7636f, 2.8443f, 2.9256f,
     3.0077f, 3.0904f, 3.1737f, 3.2578f, 3.3424f, 3.4278f, 3.5137f, 3.6003f, 3.6875f, 3.7754f, 3.8638f, 3.9529f,
     4.0426f, 4.1328f, 4.2237f, 4.3151f, 4.4071f, 4.4997f, 4.5928f},
    .stop = {
     {7.4074f, 7.4074f, 7.4074f, 7.4074f, 5.5956f, 4.2269f, 3.1930f, 2.4120f, 1.8220f, 1.3764f, 1.0397f, 0.7854f,
     0.5933f, 0.4482f, 0.3386f, 0.2557f, 0.1932f, 0.1459f, 0.1102f, 0.0833f, 0.0629f},
     {7.4074f, 7.4074f, 7.4074f, 7.4074f, 5.5956f, 4.2269f, 3.1930f, 2.4120f, 1.8220f, 1.3764f, 1.0397f, 0.7854f,
     0.5933f, 0.4482f, 0.3386f, 0.2557f, 0.1932f, 0.1459f, 0.1102f, 0.0833f, 0.0629f},
     {13.2116f, 13.2116f, 13.2116f, 13.2116f, 9.2837f, 6.5236f, 4.5841f, 3.2212f, 2.2635f, 1.5906f, 1.1177f, 0.7854f,
     0.5519f, 0.3878f, 0.2725f, 0.1915f, 0.1346f, 0.0946f, 0.0664f, 0.0467f, 0.0328f},},
    .unrest = {0.0294f, 1.0931f, 10.1129f, 37.7040f, 37.7040f, 37.7040f, 37.7040f, 37.7040f, 37.7040f, 37.7040f},
};
