#include "sense/heart_rate/streams/band_pass.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr float kFilterSections[] = {1, 2,  1,  -1.828787684f, 0.830999434f,  //
                                     1, 2,  1,  -1.728423238f, 0.757278323f,  //
                                     1, 0,  -1, -1.863233089f, 0.899038315f,  //
                                     1, -2, 1,  -1.979696512f, 0.979871213f,  //
                                     1, -2, 1,  -1.993054032f, 0.993207037f};
constexpr double kFilterGain = 4.970742486574079e-6;
constexpr float kPreviousAverageWeight = 0.95f, kNewValueWeight = 0.05f;

float update_average(float& old, float value) {
  old = kNewValueWeight * value + kPreviousAverageWeight * old;
  return old;
}
}  // namespace

BandPassStream::Filter::Filter() : Biquads(kFilterSections) {}

// Sets the means and powers that normalise the first three rows. The means are smoothed over these rows. The powers are
// the squares of the distances between the third row and the means.
void BandPassStream::Normaliser::initialise(const std::array<ChannelValues, 3>& rows) {
  for (u32 i = 0; i < kChannelCount; ++i) {
    means_[i] = rows[0][i];
    for (const ChannelValues& row : rows) update_average(means_[i], row[i]);
    const float distance = rows.back()[i] - means_[i];
    powers_[i] = distance * distance;
  }
}

float BandPassStream::Normaliser::value(const ChannelValues& values) const {
  float sum = 0;
  for (u32 i = 0; i < kChannelCount; ++i) sum += (values[i] - means_[i]) / std::sqrt(powers_[i] + 1e-8f);
  return sum / kChannelCount;
}

float BandPassStream::Normaliser::step(const ChannelValues& values) {
  for (u32 i = 0; i < kChannelCount; ++i) {
    const float distance = values[i] - update_average(means_[i], values[i]);
    update_average(powers_[i], distance * distance);
  }
  return value(values);
}

// The filter is designed for 256 samples per second, so at lower rates each sample is used several times.
float BandPassStream::filter(u32 channel, float value) {
  const u32 repetitions = (kMaxSampleRate + rate_ - 1) / rate_;
  float result = 0;
  for (u32 i = 0; i < repetitions; ++i) result = filters_[channel].step(value);
  return result;
}

// Filters the first second forwards and backwards several times, until the initial state no longer matters.
void BandPassStream::settle_filters() {
  for (u32 pass = 0; pass < 6; ++pass)
    for (u32 i = 0; i < rate_; ++i)
      for (u32 channel = 0; channel < kChannelCount; ++channel)
        filter(channel, samples_[pass % 2 ? rate_ - 1 - i : i].light[channel]);
  is_settled_ = true;
}

void BandPassStream::add_row(const ChannelValues& values, BandPassBlock* block) {
  const auto put = [&](float pulse) { block->rows[block->count++].pulse = float_to_q_sat(20, pulse); };
  if (first_count_ == first_rows_.size()) {
    put(normaliser_.step(values));
    return;
  }
  first_rows_[first_count_++] = values;
  if (first_count_ < first_rows_.size()) return;
  normaliser_.initialise(first_rows_);
  for (const ChannelValues& row : first_rows_) put(normaliser_.value(row));
  block->rows[0].flags |= BandPassBlock::kFirstSampleRow;
}

bool BandPassStream::add(const BandPassSample& sample, u64 time, u32 flags, BandPassBlock* block) {
  samples_[count_++] = sample;
  if (count_ < rate_) return false;
  count_ = 0;
  if (!is_settled_) settle_filters();

  *block = {.rate = rate_, .time = time};
  for (auto& row : block->rows) row.flags = flags;
  const u32 step = rate_ / BandPassBlock::kRowCount;
  for (u32 i = 0; i < rate_; ++i) {
    ChannelValues values;
    for (u32 channel = 0; channel < kChannelCount; ++channel)
      values[channel] = static_cast<float>(double{filter(channel, samples_[i].light[channel])} * kFilterGain);
    if ((i + 1) % step) continue;
    std::copy_n(samples_[i].motion, 3, block->rows[i / step].motion);
    add_row(values, block);
  }
  return true;
}
