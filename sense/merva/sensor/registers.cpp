#include "sense/merva/sensor/registers.h"

#include <algorithm>

#include "kernel/core/context.h"
#include "kernel/memory/cache.h"
#include "kernel/time/timer.h"
#include "sense/front_ends/command_words.h"
#include "sense/platform/devices.h"

_ksq_lock merva_lock;
u16 merva_output_word = 0x7D11, merva_exposure_word;

namespace {
class RegisterAccess {
 public:
  constexpr explicit RegisterAccess(u32 channel) : channel_(channel) {}

  bool start() {
    return merva_channel_configure(channel_) && program(std::size(sent_)) &&
           _ksq_scm_enable_channel(&crown_sequencer, channel_, true) == KSQ_ST_OK;
  }
  bool transfer(u16 command, std::span<u16> words);

 private:
  bool program(u32 units);
  bool run();

  const u32 channel_;
  u32 units_ = 0;  // number of units that the channel is programmed to transfer
  alignas(64) u32 sent_[(kMervaMaxTransferWords + 1) / 2] = {};
  alignas(64) u32 received_[(kMervaMaxTransferWords + 1) / 2] = {};
};
constinit RegisterAccess for_threads(0), for_handlers(3);

bool RegisterAccess::program(u32 units) {
  if (_ksq_dev_attach_buffer(&crown_sequencer, channel_, sent_, units) != KSQ_ST_OK ||
      _ksq_scm_set_result_ring(&crown_sequencer, channel_, received_, units, units, 1, 0) != KSQ_ST_OK)
    return false;
  units_ = units;
  return true;
}

// Waits for the transfer, which takes only some microseconds.
bool RegisterAccess::run() {
  constexpr u64 kTimeout = 10'000;
  if (_ksq_scm_run(&crown_sequencer, channel_) != KSQ_ST_OK) return false;
  const u64 end = _ksq_timebase_now() + _ksq_timer_us_to_ticks(kTimeout);
  u32 results = 0;
  while (_ksq_scm_result_count(&crown_sequencer, channel_, &results) == KSQ_ST_OK && !results)
    if (_ksq_timebase_now() > end) return false;
  return true;
}

bool RegisterAccess::transfer(u16 command, std::span<u16> words) {
  u16* const sent = reinterpret_cast<u16*>(sent_);
  sent[0] = command;
  u16* const end = std::ranges::copy(words, sent + 1).out;
  const u32 units = static_cast<u32>(words.size() / 2 + 1);
  if (words.size() % 2 == 0) *end = 0;
  KSQ_cache_clean(sent_, sizeof sent_);
  if ((units != units_ && !program(units)) || !run()) return false;
  const u16* const received =
      reinterpret_cast<const u16*>(scm_next_result(&crown_sequencer, channel_).data());
  std::copy_n(received + 1, words.size(), words.begin());
  ignore(_ksq_scm_result_consume(&crown_sequencer, channel_, 1));
  return true;
}
}  // namespace

void merva_seq_timing_defaults(scm_trigger* trigger) { *trigger = {.first_time = 1, .second_time = 1}; }
void merva_seq_spi_defaults(scm_serial_request* request) {
  scm_serial_defaults(request);
  request->frequency = 16'000'000;
}

bool merva_channel_configure(u32 channel, u32 parameter) {
  scm_channel_config config{.parameter = parameter, .triggers = 1, .serial = {}};
  merva_seq_timing_defaults(&config.trigger[0]);
  merva_seq_spi_defaults(&config.serial);
  return _ksq_scm_configure_channel(&crown_sequencer, channel, &config) == KSQ_ST_OK;
}

bool merva_start_register_access() { return for_threads.start() && for_handlers.start(); }

u32 merva_chip_xfer(u16 command, std::span<u16> words) {
  if (words.empty() || words.size() > kMervaMaxTransferWords) return 1;
  if (!KSQ_arch_in_thread_context()) return !for_handlers.transfer(command, words);
  const LockGuard guard(merva_lock);
  return !for_threads.transfer(command, words);
}

u16 merva_chip_read_reg(u32 address) {
  u16 value = 0;
  return merva_chip_xfer(chip_command(kReadRegisters, address), {&value, 1}) ? u16{0xFFFF} : value;
}
u32 merva_chip_write_reg(u32 address, u16 value) {
  return merva_chip_xfer(chip_command(kWriteRegisters, address), {&value, 1});
}

u32 merva_chip_write_config() {
  constexpr u16 kEighth = 0xC8AA;
  u16 block[] = {0,
                 0,
                 0,
                 1,
                 merva_output_word,
                 merva_exposure_word,
                 kMervaStoppedRate,
                 kEighth,
                 kMervaPixelOrder[0],
                 kMervaPixelOrder[1]};
  return merva_chip_xfer(chip_command(kWriteRegisters, kMervaStatusRegister, std::size(block)), block);
}

u32 merva_chip_reset(u32 kind) {
  constexpr u16 kResetCommand = 0xA55D;
  constexpr u32 kPin = 104, kPulse = 50;
  u16 nothing = 0;
  switch (kind) {
    case kMervaResetByPin:
      if (always_on_pins.set_level(kPin, 0) != KSQ_ST_OK) return 1;
      _ksq_delay_ticks(kPulse);
      return always_on_pins.set_level(kPin, 1) != KSQ_ST_OK;
    case kMervaResetByCommand: merva_chip_xfer(kResetCommand, {&nothing, 1}); return 0;
    default: return 0;
  }
}
