#include "hub/audio/drivers/mca/fifo.h"

#include <bit>

#include "common/fields.h"
#include "hub/audio/drivers/windows.h"

namespace mca {
namespace {
constexpr AudioWindow kWindow = AudioWindow::krov_fifos;
enum Register : u32 { kConfiguration, kReset = 4, kLevels = 8, kSent = 0xC, kReceived = 0x10 };

// Here the audio processor's come first.
constexpr u32 at(u32 fifo, Register which) {
  constexpr u32 kFirstOfPorts = 13;
  return 0x4000 * (fifo < kPortFifos ? kFirstOfPorts + fifo : fifo - kPortFifos) + which;
}
constexpr bool has_threshold(u32 fifo, bool transmits) { return transmits && fifo < kPortFifos; }

union Configuration {
  u32 word = 0;
  Field32<0, 4> sent_shift;
  Field32<5, 6> sent_size;
  Field32<8, 12> received_shift;
  Field32<13, 14> received_size;
  Field32<16, 22> threshold;
  Field32<24, 30> depth;
  Bit32<31> flag;
};
union Levels {
  u32 word = 0;
  Field32<0, 6> sent;
  Field32<16, 22> received;
};
}  // namespace

bool isValidConfig(u32 fifo, bool transmits, const FifoConfiguration& it) {
  const bool is_sample = it.sample_bytes <= 4 && std::has_single_bit(it.sample_bytes);
  return is_sample && it.shift < 32 &&
         (!has_threshold(fifo, transmits) ||
          (it.sample_bytes <= it.threshold && it.threshold <= getDepth(fifo, true)));
}

IoStatus configure(u32 fifo, bool transmits, const FifoConfiguration& it) {
  if (!isValidConfig(fifo, transmits, it)) return IoStatus::bad_argument;
  const u32 size = static_cast<u32>(std::countr_zero(it.sample_bytes));
  Configuration value;
  value.flag = it.flag;
  if (transmits) {
    value.sent_shift = it.shift;
    value.sent_size = size;
    if (has_threshold(fifo, transmits)) value.threshold = it.threshold;
  } else {
    value.received_shift = it.shift;
    value.received_size = size;
  }
  const u32 mask = (transmits ? 0x8000'007F : 0x8000'7F00) | (has_threshold(fifo, transmits) ? 0x7F'0000 : 0);
  change_bits(kWindow, at(fifo, kConfiguration), mask, value.word);
  return IoStatus::ok;
}

IoStatus reset(u32 fifo, bool transmits) {
  const u32 bit = transmits ? 1 : 2;
  change_bits(kWindow, at(fifo, kReset), bit, bit);
  return wait_for_bits(kWindow, at(fifo, kReset), bit, 0);
}

u32 getLevel(u32 fifo, bool transmits) {
  const Levels levels{read_word(kWindow, at(fifo, kLevels))};
  return transmits ? levels.sent : levels.received;
}
u32 getDepth(u32 fifo, bool transmits) {
  constexpr u32 kReceived = 64;
  return transmits ? +Configuration{read_word(kWindow, at(fifo, kConfiguration))}.depth : kReceived;
}
u32 read_fifo(u32 fifo) { return read_word(kWindow, at(fifo, kReceived)); }
void write_fifo(u32 fifo, u32 word) { change_bits(kWindow, at(fifo, kSent), ~0u, word); }
}  // namespace mca
