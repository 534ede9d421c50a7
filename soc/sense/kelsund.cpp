#include "soc/sense/kelsund.h"

#include "common/bytes.h"
#include "sense/kelsund_chip/protocol.h"

namespace soc {
namespace {
constexpr u32 kStatusRegister = 0x00, kRunRegister = 0x02, kRateRegister = 0x03;
constexpr double kFullScaleCounts = 1 << 30;
}  // namespace

FrontEndChip::Registers Kelsund::reset_values() {
  KelsundStatus status;
  status.has_stopped = status.can_be_set_up = 1;
  return {{kStatusRegister, static_cast<u16>(status.word)}};
}

void Kelsund::write(u16& stored, u32 number, u16 value) {
  stored =
      number == kStatusRegister ? static_cast<u16>(stored & ~value) : value;  // writing 1 clears a status bit
}

bool Kelsund::is_register_latched_per_frame(u32 number) const { return number != kStatusRegister; }
bool Kelsund::is_run_requested() const { return get(0, kRunRegister) >> 15; }
Time Kelsund::period() const { return kSecond / (get(0, kRateRegister) & 1 ? 64 : 32); }

void Kelsund::on_frame_measured() {
  KelsundStatus status{registers_[kStatusRegister]};
  status.is_ready = 1;
  registers_[kStatusRegister] = static_cast<u16>(status.word);
}

std::vector<u16> Kelsund::measure(bool) {
  u64 samples[kKelsundSamplesPerFrame] = {};
  if (is_run_requested()) {
    for (u64& word : samples) {
      KelsundSample sample;
      sample.word = static_cast<u32>(light(1).lit * kFullScaleCounts) & ~kKelsundSampleMarks;
      sample.level = static_cast<u16>(level());
      sample.is_valid = 1;
      word = sample.word;
    }
  }
  return words_of(bytes_of(samples));
}

}  // namespace soc
