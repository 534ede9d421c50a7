#include "host/sense/heart_rate.h"

#include "sense/heart_rate/protocol.h"

namespace host {

std::optional<HeartBeat> heart_beat(const SensingReport& report) {
  const auto beat = decode_report<HeartBeatReport>(report, kTelurix);
  if (!beat) return std::nullopt;
  return HeartBeat{beat->beat_time / 256.0, beat->amplitude / double{1 << 24}, beat->is_confirmed != 0};
}

std::optional<HeartRate> heart_rate(const SensingReport& report) {
  const auto rate = decode_report<HeartRateReport>(report, kTelurix);
  if (!rate) return std::nullopt;
  return HeartRate{rate->heart_rate, rate->confidence / 255.0};
}

void HeartRateMeter::add(const HeartBeat& beat) {
  constexpr std::size_t kBeats = 6;
  if (!times_.empty() && beat.time <= times_.back()) times_.clear();  // the device has restarted
  times_.push_back(beat.time);
  if (times_.size() > kBeats) times_.erase(times_.begin());
}

double HeartRateMeter::beats_per_minute() const {
  constexpr std::size_t kMin = 3;
  if (times_.size() < kMin) return 0;
  return 60 * static_cast<double>(times_.size() - 1) / (times_.back() - times_.front());
}

}  // namespace host
