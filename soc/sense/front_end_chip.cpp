#include "soc/sense/front_end_chip.h"

#include <cstring>
#include <utility>

#include "sense/front_ends/command_words.h"

namespace soc {
namespace {
constexpr Time kStartupTime = kMillisecond;
constexpr u32 kWordsBeforeChecksum = 4;  // words between the end of the list and the checksum
}  // namespace

std::vector<u16> words_of(std::span<const std::byte> bytes) {
  std::vector<u16> words(bytes.size() / sizeof(u16));
  std::memcpy(words.data(), bytes.data(), words.size() * sizeof(u16));
  return words;
}

FrontEndChip::FrontEndChip(ChipInterface& chip, Skin& skin)
    : chip_(chip), skin_(skin), start_(chip, [this] { frame_is_ready(true); }), frame_(chip, [this] {
        registers_[status_register_number()] |= std::exchange(faults, u16{0});
        on_frame_measured();
        if (!is_silent) frame_is_ready(true);
        if (is_measuring()) frame_.set(period());
      }) {}

std::vector<u16> FrontEndChip::port(u32 number) const {
  const auto found = ports_.find(number);
  return found == ports_.end() ? std::vector<u16>() : found->second;
}

u16 FrontEndChip::get(u32 page, u32 address) const {
  const auto found = registers_.find(page << 8 | address);
  return found == registers_.end() ? u16{0} : found->second;
}

void FrontEndChip::set_power(bool on) {
  if (on == (state_ != State::off)) return;
  state_ = on ? State::idle : State::off;
  is_configured_ = false;
  frame_.cancel();
  frame_is_ready(false);
  registers_ = reset_values();
  if (on)
    start_.set(kStartupTime);
  else
    start_.cancel();
}

void FrontEndChip::select() {
  page_ = writes_left_ = since_end_ = sum_sent_ = sum_answered_ = 0;
  port_left_ = 0;
  answers_.clear();
  was_fetched_ = has_new_settings_ = false;
}

u32 FrontEndChip::exchange(u32 word, u32) {
  if (state_ == State::off) return 0;
  const u32 low = exchange_halfword(static_cast<u16>(word));
  return low | u32{exchange_halfword(static_cast<u16>(word >> 16))} << 16;
}

// At the end of a transfer, the chip applies all settings of the command list at once.
void FrontEndChip::deselect() {
  if (state_ == State::off) return;
  if (was_fetched_) frame_is_ready(false);
  update_run_state();
}

u16 FrontEndChip::exchange_halfword(u16 sent) {
  const bool ignores_command = !answers_.empty() && !accepts_commands_while_answering();
  const u16 answered = next_answer_word();
  sum_answered_ = static_cast<u16>(sum_answered_ + answered);
  if (!ignores_command) receive_word(sent);
  sum_sent_ = static_cast<u16>(sum_sent_ + sent);
  return answered;
}

u16 FrontEndChip::next_answer_word() {
  if (since_end_ == kWordsBeforeChecksum) {
    const bool is_wrong = wrong_answers && wrong_answers--;
    return static_cast<u16>(~sum_sent_ ^ is_wrong);
  }
  if (since_end_ == kWordsBeforeChecksum + 1) return static_cast<u16>(~sum_answered_);
  if (answers_.empty()) return 0;
  const u16 next = answers_.front();
  answers_.pop_front();
  return next;
}

void FrontEndChip::receive_word(u16 sent) {
  if (since_end_) {
    ++since_end_;
  } else if (writes_left_) {
    const u32 number = page_ << 8 | address_++;
    --writes_left_;
    has_new_settings_ |= is_register_latched_per_frame(number);
    write(registers_[number], number, sent);
  } else if (port_left_) {
    --port_left_;
    ports_[address_].push_back(sent);
  } else {
    execute_command(sent);
  }
}

void FrontEndChip::execute_command(u16 command) {
  constexpr u32 kPortWords = 256;
  if (!command) return;
  const u32 count = (command >> 3 & 31) + 1u;
  address_ = command >> 8;
  const auto answer = [this](const std::vector<u16>& words) {
    answers_.insert(answers_.end(), words.begin(), words.end());
  };
  switch (command & 7) {
    case kSendControl:
      if (command == kEndOfCommands)
        since_end_ = 1;
      else
        page_ = command >> 3 & 15;
      break;
    case kWriteToPort:
      ports_[address_].clear();
      port_left_ = kPortWords;
      break;
    case kWriteRegisters: writes_left_ = count; break;
    case kReadRegisters:
      for (u32 i = 0; i < count; ++i) answers_.push_back(get(page_, address_ + i));
      break;
    case kStreamFromPort:
      if (address_ != sample_port_number()) {
        answer(port(address_));
        break;
      }
      answer(measure(std::exchange(is_configured_, false)));
      was_fetched_ = true;
      break;
    default: break;
  }
}

// After a run is stopped, the chip still measures one frame, which is marked as the last one.
void FrontEndChip::update_run_state() {
  is_configured_ |= has_new_settings_;
  const State next = is_run_requested() ? State::measuring : State::idle;
  if (next != std::exchange(state_, next) && !frame_.is_set()) frame_.set(period());
}

FrontEndChip::Light FrontEndChip::light(double sent, u32 photodiode, bool is_infrared) {
  const double seconds = static_cast<double>(chip_.now()) / kSecond;
  const double returned =
      skin_.measure_reflected_fraction(seconds, photodiode) * (is_infrared ? skin_.infrared : 1);
  return {skin_.daylight, skin_.daylight + sent * returned};
}

}  // namespace soc
