#include "sense/touch/raw/glass/score.h"

#include <algorithm>
#include <cmath>

namespace {
float tulvo_gauss(float square, float variance) {
  constexpr float kHeight = 0.3989423f;
  if (variance <= 0) return square < 1 ? 1.0f : 0.0f;
  if (square <= 0) return kHeight / variance;
  return kHeight * std::exp(-0.5f * square / variance) / variance;
}

// The position and the extent of an image's positive values, in nodes.
struct ValueDistribution {
  float sum = 0, largest = 0, row = 0, column = 0, row_square = 0, column_square = 0;

  void add(Node node, float value) {
    if (value <= 0) return;
    sum += value;
    largest = std::max(largest, value);
    const float part = value / sum, r = static_cast<float>(node.row), c = static_cast<float>(node.column);
    row += (r - row) * part;
    column += (c - column) * part;
    row_square += (r * r - row_square) * part;
    column_square += (c * c - column_square) * part;
  }
  float variance() const { return std::max(0.0f, row_square + column_square - column * column - row * row); }
  float squared_distance(Node node) const {
    const float r = static_cast<float>(node.row) - row, c = static_cast<float>(node.column) - column;
    return r * r + c * c;
  }
};

struct FeatureWeight {
  float linear, logarithm, square;
};
constexpr float kScoreBias = -54.61345f;
constexpr FeatureWeight kAreaWeight{0.043728f, 0.683148f, -0.286968f};
// Weights for the signal image and for the reference image. They apply to the touch's extent, its largest value, the
// sum of its values, and three sums that favour nodes near its centre.
constexpr FeatureWeight kFeatureWeights[2][6] = {{{-0.136272f, 1.781091f, 0.168852f},
                                                  {-0.001054f, -6.587514f, 0.642557f},
                                                  {0.001765f, 36.702057f, -1.876751f},
                                                  {0.009681f, 16.96806f, -2.001558f},
                                                  {-0.027817f, -39.695847f, 3.019998f},
                                                  {-0.007987f, -2.598699f, 0.824507f}},
                                                 {{-0.032873f, -0.529724f, 0.326894f},
                                                  {-0.002013f, -0.425657f, 0.087025f},
                                                  {-0.000485f, -2.211956f, 0.246837f},
                                                  {-0.000124f, -2.869337f, 0.211815f},
                                                  {0.009162f, 3.868904f, -0.680247f},
                                                  {-0.002371f, -4.559458f, 0.532462f}}};

float weigh_feature(const FeatureWeight& weight, float feature) {
  if (feature <= 0) return 0;
  const float logarithm = std::log(feature);
  return weight.linear * feature + weight.logarithm * logarithm + weight.square * logarithm * logarithm;
}

float score_blob_in_image(const TouchImage& image, const TouchBlob& blob, const FeatureWeight (&weights)[6]) {
  constexpr float kExtent = 19.634954f, kNarrow = 0.7f, kMiddle = 3.0f;
  ValueDistribution spread;
  blob.nodes.for_each([&](Node node) { spread.add(node, image[node]); });
  if (spread.sum <= 0) return 0;
  const float variance = spread.variance(), deviation = std::sqrt(variance);
  float narrow = 0, middle = 0, own = 0;
  blob.nodes.for_each([&](Node node) {
    const float square = spread.squared_distance(node), value = image[node];
    narrow += value * tulvo_gauss(square, kNarrow);
    middle += value * tulvo_gauss(square, kMiddle);
    own += value * tulvo_gauss(square, deviation);
  });
  const float features[] = {variance * kExtent, spread.largest, spread.sum, narrow, middle, own};
  float score = 0;
  for (u32 i = 0; const FeatureWeight& weight : weights) score += weigh_feature(weight, features[i++]);
  return score;
}
}  // namespace

float touch_score(const TouchFrame& frame, const TouchBlob& blob) {
  float area = 0;
  blob.nodes.for_each([&](Node node) { area += frame.signal[node] > 0 || frame.reference[node] > 0; });
  return kScoreBias + weigh_feature(kAreaWeight, area) +
         score_blob_in_image(frame.signal, blob, kFeatureWeights[0]) +
         score_blob_in_image(frame.reference, blob, kFeatureWeights[1]);
}
