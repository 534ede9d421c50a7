#include "host/sense/heart_rate.h"

#include "common/reader.h"

namespace host {

std::optional<HeartBeat> heart_beat(const SensingReport& report) {
  constexpr u8 kBeat = 0x88;
  if (report.interface != kTelurix || report.bytes.at(0) != kBeat) return {};
  Reader reader(std::as_bytes(std::span(report.bytes)));
  reader.take(1 + sizeof(u16) + sizeof(u64) + 1);  // its number, the count, the time and the tag
  const u32 time = reader.read<u32>();
  reader.take(sizeof(u32));
  const u32 amplitude = reader.read<u32>();
  reader.take(2 * sizeof(u32) + 1);
  return HeartBeat{time / 256.0, amplitude / double{1 << 24}, reader.read<u8>() != 0};
}

void HeartRateMeter::add(const HeartBeat& beat) {
  constexpr std::size_t kBeats = 6;
  times_.push_back(beat.time);
  if (times_.size() > kBeats) times_.erase(times_.begin());
}

double HeartRateMeter::beats_per_minute() const {
  constexpr std::size_t kLeast = 3;
  if (times_.size() < kLeast) return 0;
  return 60 * static_cast<double>(times_.size() - 1) / (times_.back() - times_.front());
}

}  // namespace host
