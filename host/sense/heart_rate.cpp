#include "host/sense/heart_rate.h"

#include "common/reader.h"

namespace host {

std::optional<HeartBeat> heart_beat(const SensingReport& report) {
  constexpr u8 kBeat = 0x88;
  if (report.interface != kTelurix) return {};
  Reader reader(std::as_bytes(std::span(report.bytes)));
  if (reader.read<u8>() != kBeat) return {};
  reader.take(sizeof(u16) + sizeof(u64) + 1);  // skips count, time stamp and tag
  const u32 time = reader.read<u32>();
  reader.take(sizeof(u32));
  const u32 amplitude = reader.read<u32>();
  reader.take(2 * sizeof(u32) + 1);
  const bool is_confirmed = reader.read<u8>() != 0;
  if (reader.failed()) return {};
  return HeartBeat{time / 256.0, amplitude / double{1 << 24}, is_confirmed};
}

std::optional<HeartRate> heart_rate(const SensingReport& report) {
  constexpr u8 kResult = 0x80;
  if (report.interface != kTelurix) return {};
  Reader reader(std::as_bytes(std::span(report.bytes)));
  if (reader.read<u8>() != kResult) return {};
  reader.take(sizeof(u16) + 1 + sizeof(u64) + 1 + sizeof(u64));  // skips count, tag, times and kind
  const u8 rate = reader.read<u8>();
  reader.take(2);
  const u8 confidence = reader.read<u8>();
  if (reader.failed()) return {};
  return HeartRate{rate, confidence / 255.0};
}

void HeartRateMeter::add(const HeartBeat& beat) {
  constexpr std::size_t kBeats = 6;
  if (!times_.empty() && beat.time <= times_.back()) times_.clear();  // the device has restarted
  times_.push_back(beat.time);
  if (times_.size() > kBeats) times_.erase(times_.begin());
}

double HeartRateMeter::beats_per_minute() const {
  constexpr std::size_t kLeast = 3;
  if (times_.size() < kLeast) return 0;
  return 60 * static_cast<double>(times_.size() - 1) / (times_.back() - times_.front());
}

}  // namespace host
