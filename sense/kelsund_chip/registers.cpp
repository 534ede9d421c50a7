#include "sense/kelsund_chip/registers.h"

#include <algorithm>

#include "sense/kelsund_chip/control.h"
#include "sense/kelsund_chip/errors.h"
#include "sense/kelsund_chip/link.h"

namespace {
constexpr FrontEndRegister kRegisters[] = {
    {0, 0x00, 0x2000}, {0, 0x01, 0x9FFA}, {0, 0x02, 0x0000}, {0, 0x03, 0x8780}, {0, 0x04, 0x0000},
    {0, 0x05, 0x0000}, {0, 0x06, 0x8000}, {0, 0x07, 0xC200}, {0, 0x08, 0xB30B}, {0, 0x09, 0x8001},
    {0, 0x0C, 0x8000}, {0, 0x0D, 0x8000}, {0, 0x0E, 0x8001}, {0, 0x0F, 0x8000}, {0, 0x10, 0x0303},
    {0, 0x11, 0x0002}, {0, 0x20, 0x0000}, {0, 0x40, 0x8007}, {0, 0x80, 0x0000}, {0, 0x81, 0x0000},
    {0, 0x82, 0x0000}, {0, 0x83, 0x0000}, {0, 0x84, 0x0000}, {0, 0x91, 0x0001}, {0, 0x96, 0x0080},
    {0, 0xA9, 0x0009}, {0, 0xB2, 0x0000}, {0, 0xB6, 0x0004}, {0, 0xC0, 0x0000},
};
u16 values[std::size(kRegisters)], stored_values[std::size(kRegisters)];
bool changed[std::size(kRegisters)];

constexpr RegisterField kTrimBit{0, 0xB2, 3, 1}, kFirstTrim{0, 0xC0, 0, 6}, kSecondTrim{0, 0xC0, 8, 6},
    kThirdTrim{0, 0x10, 0, 6}, kFourthTrim{0, 0x10, 8, 6};
constexpr u32 kRegisterCount = 256;

CommStatus kls_xact(u32 words) {
  switch (kls_exchange(words)) {
    case KelsundExchangeResult::valid: return CommStatus::ok;
    case KelsundExchangeResult::unavailable: return CommStatus::not_ready;
    case KelsundExchangeResult::invalid: break;
  }
  kelsund_count_error(kKelsundBadChecksums);
  kls_queue_drain();
  kls_stream_restart();
  return CommStatus::failed;
}
}  // namespace

constinit FrontEndRegisters kls_registers(kRegisters, values, changed);
ReadBackBuffer kls_read_back;
KelsundTrimCalibration kelsund_trim;

void kls_store_settings() { std::ranges::copy(kls_registers.values(), stored_values); }
void kls_restore_settings() { kls_registers.restore(stored_values); }

void kls_apply_calibration() {
  if (!kelsund_trim.is_known) return;
  kls_registers.set(kTrimBit, kelsund_trim.bit);
  kls_registers.set(kFirstTrim, kelsund_trim.first);
  kls_registers.set(kSecondTrim, kelsund_trim.second);
  kls_registers.set(kThirdTrim, kelsund_trim.third);
  kls_registers.set(kFourthTrim, kelsund_trim.fourth);
}

CommStatus kls_shadow_flush() {
  if (!kls_registers.has_changes()) return CommStatus::ok;
  if (!kls_link_is_enabled()) return CommStatus::not_ready;
  const auto list = kls_registers.write_update_commands(kls_command_words());
  const CommStatus result = kls_xact(static_cast<u32>(list.size()));
  if (result == CommStatus::not_ready) kls_registers.mark_all_changed();
  return result;
}

CommStatus kls_reg_write(const RegisterField& field, u32 value) {
  kls_registers.set_without_sending(field, value);
  const auto list = kls_command_words();
  list[0] = chip_command(kWriteRegisters, field.address);
  list[1] = kls_registers.get({0, field.address, 0, 16});
  const CommStatus result = kls_xact(2);
  if (result == CommStatus::not_ready) kls_registers.set(field, value);
  return result;
}

CommStatus kls_reg_read(u16* to, u32 address, u32 count) {
  const auto list = kls_command_words();
  if (!count || address + count > kRegisterCount) return CommStatus::bad_argument;
  for (u32 done = 0; done < count; done += kMaxBurstLength)
    list[done + done / kMaxBurstLength] =
        chip_command(kReadRegisters, address + done, std::min(count - done, kMaxBurstLength));
  if (const CommStatus result = kls_xact(burst_word_count(count)); !result) return result;
  for (u32 i = 0; i < count; ++i) to[i] = kls_result_words()[1 + i + i / kMaxBurstLength];
  return CommStatus::ok;
}

CommStatus kls_block_write(u32 address, const u16* from, u32 count) {
  const auto list = kls_command_words();
  if (!count || burst_word_count(count) > list.size()) return CommStatus::bad_argument;
  return kls_xact(build_register_write_commands(list.data(), address, {from, count}));
}
