#include "soc/sense/touch_controller.h"

#include <utility>

namespace soc {

TouchController::TouchController(ChipInterface& chip, SignalCallback on_signal, u32 rows, u32 header_words)
    : glass{.rows = rows, .columns = 6},
      chip_(chip),
      on_signal_(std::move(on_signal)),
      header_words_(header_words),
      alarm_(chip, [this] { scan_glass(); }),
      signal_(chip, [this] { signal(); }) {
  reset(kScanPeriod);
}

void TouchController::reset(Time duration) {
  waiting_ = {{0x60, 0x10, 0, 0}};  // announces that the controller has started
  set.clear();
  clear_state();
  is_starting_ = true;
  sleep_time_ = chip_.now() + duration + kSleepDelay;
  alarm_.cancel();
  signal_.cancel();
  alarm_.set(duration);
}

// Scans the glass. Frames are dropped while too many wait to be read.
void TouchController::scan_glass() {
  constexpr std::size_t kMaxWaiting = 8;
  is_starting_ = false;
  const double seconds = static_cast<double>(chip_.now()) / kSecond;
  const std::vector<Finger> fingers = fingers_(seconds);
  // The controller stays awake until the firmware has read its frames, so that a later frame shows lifted fingers.
  if (requests_touch_state || !fingers.empty() || has_data() || !may_sleep()) restart_sleep_timer();
  if (chip_.now() < sleep_time_ && waiting_.size() < kMaxWaiting)
    if (Bytes next = frame(seconds, fingers); !next.empty()) waiting_.push_back(std::move(next));
  signal();
  alarm_.set(kScanPeriod);
}

// Signals with a new edge that data waits. Each scan repeats this until the data is read.
void TouchController::signal() {
  on_signal_(false);
  on_signal_(!waiting_.empty());
}

void TouchController::schedule_signal() {
  constexpr Time kPause = 2 * kMillisecond;
  if (has_data()) signal_.set(kPause);
}

TouchController::Bytes TouchController::next() {
  if (is_starting_ || waiting_.empty()) return {};
  Bytes payload = std::move(waiting_.front());
  waiting_.pop_front();
  return payload;
}

std::optional<TouchController::Bytes> TouchController::answer(bool is_get, std::span<const u8> report) {
  restart_sleep_timer();
  if (!is_get) {
    set[report[0]].assign(report.begin() + 1, report.end());
    written.push_back(report[0]);
    return Bytes(report.begin(), report.end());  // the answer repeats the data
  }
  Bytes bytes{report[0]};
  const auto content = answer(report[0]);
  if (!content) return std::nullopt;
  bytes.insert(bytes.end(), content->begin(), content->end());
  return bytes;
}

// Takes a word from the sequencer, and appends the controller's answer, which is also one word, to `received`.
SequencerLink::Result TouchController::execute(u32 word, const SerialSettings& settings,
                                               std::vector<u32>& received) {
  u32 answer = word;
  if (sent_.size() >= header_words_) {
    const std::size_t at = sent_.size() * sizeof(u32);
    answer = 0;
    for (std::size_t i = 0; i < sizeof answer && at + i < outgoing_.size(); ++i)
      answer |= static_cast<u32>(outgoing_[at + i]) << 8 * i;
  }
  if (is_starting_) answer = 0;
  sent_.push_back(word);
  if (sent_.size() == header_words_ && !is_starting_)
    outgoing_ = answer_transfer({reinterpret_cast<const u8*>(sent_.data()), sent_.size() * sizeof(u32)});
  received.push_back(answer);
  return {true, settings.bits * settings.bit + std::exchange(delay, 0)};
}

void TouchController::end() {
  if (sent_.size() > header_words_ && !is_starting_)
    receive_transfer({reinterpret_cast<const u8*>(sent_.data()), sent_.size() * sizeof(u32)});
}

}  // namespace soc
