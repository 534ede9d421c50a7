#include "sense/front_ends/chip_link.h"

#include <algorithm>

#include "kernel/memory/cache.h"

bool ChipLink::start(const ChipChannel& settings) {
  scm_channel_config config = settings.configuration();
  const auto finished = [](Sequencer*, u32, void* self) {
    ignore(KSQ_semaphore_signal(&static_cast<ChipLink*>(self)->finished_));
  };
  return _ksq_scm_configure_channel(&sequencer_, channel_, &config) == KSQ_ST_OK &&
         _ksq_scm_attach_handler(&sequencer_, channel_, KSQ_SCM_THRESHOLD, 1, finished, this) == KSQ_ST_OK;
}

// Sends the words and receives the chip's answer. This takes less than two milliseconds.
bool ChipLink::transfer(u32 words) {
  constexpr s64 kTimeout = 20'000;
  const u32 units = words / 2;
  u32* const program = reinterpret_cast<u32*>(sent_);
  KSQ_cache_clean(sent_, words * sizeof(u16));
  ignore(KSQ_semaphore_try(&finished_));  // discards the signal of an earlier transfer that timed out
  if (_ksq_scm_set_result_ring(&sequencer_, channel_, reinterpret_cast<u32*>(received_), units, units, 1,
                               0) != KSQ_ST_OK ||
      _ksq_dev_attach_buffer(&sequencer_, channel_, program, units) != KSQ_ST_OK ||
      _ksq_scm_arm_interrupt(&sequencer_, channel_, KSQ_SCM_THRESHOLD) != KSQ_ST_OK ||
      _ksq_scm_run(&sequencer_, channel_) != KSQ_ST_OK ||
      KSQ_semaphore_wait_timeout(&finished_, kTimeout) != KSQ_ST_OK)
    return false;
  KSQ_dcache_invalidate(received_, words * sizeof(u16));
  return true;
}

bool ChipLink::finish(u32 words) {
  const u32 end = (words + 1) & ~1u, size = end + 6;
  std::fill(sent_ + words, sent_ + size, u16{0});
  sent_[end] = kEndOfCommands;
  return transfer(size) &&
         has_valid_checksums(std::span(sent_).first(size), std::span(received_).first(size));
}

bool ChipLink::send(std::span<const u16> words) {
  if (words.empty() || words.size() > kMaxWords) return false;
  const LockGuard guard(lock_);
  std::ranges::copy(words, sent_);
  return finish(static_cast<u32>(words.size()));
}

bool ChipLink::send_changes(FrontEndRegisters& registers) {
  const LockGuard guard(lock_);
  const auto changes = registers.write_update_commands(std::span(sent_).first(kMaxWords));
  return changes.empty() || finish(static_cast<u32>(changes.size()));
}

bool ChipLink::send_data(u16 command, std::span<const u16> words) {
  if (words.size() >= kMaxWords) return false;
  const LockGuard guard(lock_);
  sent_[0] = command;
  *std::ranges::copy(words, sent_ + 1).out = 0;
  return transfer((static_cast<u32>(words.size()) + 2) & ~1u);
}

// Begins a list of commands: if the chip has pages, selects the register's page. Returns the number of words that this
// takes.
u32 ChipLink::begin(u32 number) {
  sent_[0] = select_page_command(number >> 8);
  return has_pages_;
}

bool ChipLink::write(u32 number, u16 value) {
  const LockGuard guard(lock_);
  const u32 at = begin(number);
  sent_[at] = chip_command(kWriteRegisters, number & 0xFF);
  sent_[at + 1] = value;
  return finish(at + 2);
}

// Each command reads up to 32 registers, whose values the chip sends in the words after it. A chip with pages receives
// the next command while it sends the last of these values; other chips receive it one word later.
bool ChipLink::read(u32 number, std::span<u16> values) {
  const LockGuard guard(lock_);
  const u32 first = begin(number), count = static_cast<u32>(values.size());
  if (!count || first + burst_word_count(count) > kMaxWords) return false;
  const auto position_of = [&](u32 value) {
    return first + 1 + value + (has_pages_ ? 0 : value / kMaxBurstLength);
  };
  std::fill_n(sent_ + first, burst_word_count(count), u16{0});
  for (u32 done = 0; done < count; done += kMaxBurstLength)
    sent_[position_of(done) - 1] =
        chip_command(kReadRegisters, (number & 0xFF) + done, std::min(count - done, kMaxBurstLength));
  if (!finish(position_of(count - 1) + 1)) return false;
  for (u32 i = 0; i < count; ++i) values[i] = received_[position_of(i)];
  return true;
}

bool ChipLink::read_port(u32 number, std::span<u16> values) {
  const LockGuard guard(lock_);
  const u32 first = begin(number), count = static_cast<u32>(values.size());
  if (!count || first + count >= kMaxWords) return false;
  std::fill_n(sent_ + first, count + 1, u16{0});
  sent_[first] = chip_command(kStreamFromPort, number & 0xFF);
  if (!finish(first + count + 1)) return false;
  std::copy_n(received_ + first + 1, count, values.begin());
  return true;
}
