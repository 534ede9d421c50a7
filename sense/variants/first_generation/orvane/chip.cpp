#include "sense/variants/first_generation/orvane/chip.h"

#include <algorithm>

#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"
#include "sense/front_ends/chebyshev_window.h"

namespace {
constexpr auto kWindow = chebyshev_window(0xFFFF);
static_assert(kWindow[1] == 0x18 && kWindow[2] == 0x1F && kWindow[5] == 0x3C && kWindow[127] == 0xFFFF);
constexpr u16 kWriteWindow = 0xF1 << 8 | kWriteToPort;
}  // namespace

bool OrvaneChip::count_failed_access(bool is_answered) {
  if (!is_answered) errors_.count(kBadChecksums);
  return is_answered;
}

void OrvaneChip::restart() {
  constexpr s64 kOffTime = 31;  // in microseconds
  ignore(pins_.set_level(kPowerPin, 0));
  _ksq_delay_ticks(kOffTime);
  ignore(pins_.set_level(kPowerPin, 1));
}

bool OrvaneChip::is_first_revision() {
  constexpr u32 kRevision = 0xE9;
  if (u16 revision; !revision_ && read(kRevision, {&revision, 1})) revision_ = revision;
  return revision_ == 1;
}

// Writes a register of the second set, which can only be accessed through three registers of the first set.
bool OrvaneChip::orvane_pri_indirect_write(u8 address, u8 data) {
  constexpr u32 kAddress = 0x30, kData = 0x31, kResult = 0x32, kMaxTries = 9;
  constexpr u64 kPause = 200;
  constexpr u16 kDone = 4;
  if (!orvane_pri_reg_write(kAddress, static_cast<u16>((address << 8) + 0x44)) ||
      !orvane_pri_reg_write(kData, data))
    return false;
  u16 answer = 0;
  for (u32 i = 0; i < kMaxTries && !answer; ++i) {
    KSQ_scheduler_pause(kPause);
    if (!read(kResult, {&answer, 1})) return false;
  }
  return answer == kDone && orvane_pri_reg_write(kResult, kDone);
}

bool OrvaneChip::configure_first_revision() {
  if (!orvane_pri_reg_write(0x452, 0x0640) || !orvane_pri_reg_write(0x442, 0x0001)) return false;
  KSQ_scheduler_pause(180'000);
  if (!orvane_pri_reg_write(0x440, 0x00BB)) return false;
  KSQ_scheduler_pause(20'000);
  return true;
}

bool OrvaneChip::restore_window_function() {
  u16 words[2 + kWindow.size()] = {select_page_command(0), kWriteWindow};
  std::ranges::copy(kWindow, words + 2);
  return orvane_pri_cmd_send(words);
}

bool OrvaneChip::configure() {
  constexpr u32 kBringUp = 0x2E;
  constexpr struct {
    u8 address, data;
    u32 pause;  // in microseconds
  } kSteps[] = {{0xF1, 0x9A, 0}, {0x9F, 0x11, 10'000}, {0x9F, 0x10, 0},
                {0x9F, 0x12, 5}, {0x9F, 0x13, 0},      {0x9F, 0x00, 0}};
  if (!link_.send_data(kWriteWindow, kWindow) || (is_first_revision() && !configure_first_revision()) ||
      !revision_ || !orvane_pri_reg_write(kBringUp, 0x0C00))
    return false;
  for (const auto& [address, data, pause] : kSteps) {
    if (!orvane_pri_indirect_write(address, data)) return false;
    if (pause) KSQ_scheduler_pause(pause);
  }
  return orvane_pri_reg_write(kBringUp, 0x0800);
}
