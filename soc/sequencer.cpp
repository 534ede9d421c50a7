#include "soc/sequencer.h"

#include <algorithm>
#include <stdexcept>
#include <string>
#include <utility>

#include "common/fields.h"

namespace soc {
namespace {
enum Register : u64 {
  kBlockControl = 0x00,
  kTriggerTypes = 0x04,
  kHalt = 0x08,
  kError = 0x10,
  kThresholdEvents = 0x1C,
  kDoneEvents = 0x20,
  kActiveChannel = 0x30,
  kChannelRegisters = 0x100,
};
enum ChannelRegister : u64 {
  kControl = 0x00,
  kTriggerLines = 0x04,
  kTriggerTimes = 0x08,
  kMode = 0x0C,
  kErrorTime = 0x18,
  kTimer = 0x20,
  kSerialSettings = 0x24,
  kProgramAddress = 0x2C,
  kProgramLength = 0x34,
  kRingAddress = 0x40,
  kRingEntrySize = 0x48,
  kRingPosition = 0x4C,
  kRingConsumer = 0x54,
  kRingCapacity = 0x5C,
  kChannelStride = 0x80,
};
constexpr u64 at(u32 channel, u64 offset) { return kChannelRegisters + channel * kChannelStride + offset; }

union SequencerControl {
  u32 word = 0;
  Bit32<0> enabled;
  Bit32<4> stopped;
  Bit32<8> reset;
  Bit32<24> abort;
};
union Control {
  u32 word = 0;
  Bit32<0> enabled;
  Bit32<1> ready;
  Bit32<2> triggered;
  Bit32<4> run;
  Bit32<6> threshold_interrupt;
  Bit32<8> done_interrupt;
  Bit32<11> full;
  Field32<16, 23> threshold;
};
union ProgramLength {
  u32 word = 0;
  Field32<0, 19> words;
  Bit32<20> continues;
};
union SerialControl {
  u32 word = 0;
  Bit32<13> normal_select;
  Bit32<14> first_clock;
  Field32<15, 16> width;
};
constexpr u32 kValidFlag = 1u << 31, kLoadRingBit = 1 << 20, kHasTimestampsBit = 1, kTicksPerMicrosecond = 24;
constexpr u64 kTimeLimitOffset = 0x3C;  // offset of the serial interface's register for the time limit
constexpr u32 kFastClockMegahertz = 48, kSlowClockMegahertz = 24;

Time ticks(u64 count) { return count * kMicrosecond / kTicksPerMicrosecond; }

// Reads the settings of a channel's link from the registers at `address`; 0: the link needs no settings.
SerialSettings settings_at(const ChipInterface& chip, u64 address) {
  if (!address) return {};
  const SerialControl control{chip.load<u32>(address)};
  const u64 divisor = chip.load<u32>(address + 8);
  return {8u << control.width,
          divisor * kMicrosecond / (control.first_clock ? kFastClockMegahertz : kSlowClockMegahertz),
          !control.normal_select};
}

void check_width(int width) {
  if (width != 4) throw std::runtime_error("the sequencer's registers have 32 bits");
}
}  // namespace

Sequencer::Channel::Channel(Sequencer& sequencer, u32 number)
    : timer(sequencer.chip_,
            [&sequencer, number] {
              sequencer.set_timer(number);
              sequencer.start_by_timer(number);
            }),
      trigger(sequencer.chip_, [&sequencer, number] { sequencer.start(number); }) {}

Sequencer::Sequencer(ChipInterface& chip, InterruptLines lines, const RegisterStorage* serial_interface)
    : chip_(chip), lines_(lines), serial_interface_(serial_interface), end_(chip, [this] { finish(); }) {
  for (u32 number = 0; number < kChannelCount; ++number) channels_.emplace_back(*this, number);
}

void Sequencer::set64(u64 offset, u64 value) {
  set(offset, value);
  set(offset + 4, value >> 32);
}

bool Sequencer::is_queued(u32 channel) const { return std::ranges::find(queue_, channel) != queue_.end(); }

u64 Sequencer::read(u64 offset, int width) {
  check_width(width);
  switch (offset) {
    case kThresholdEvents: return pending_events(false);
    case kDoneEvents: return pending_events(true);
    case kActiveChannel: return stalled_ ? kValidFlag | queue_.front() : 0;
    default: break;
  }
  const u64 inside = offset - kChannelRegisters, channel = inside / kChannelStride;
  if (offset >= kChannelRegisters && channel < kChannelCount && inside % kChannelStride == kControl)
    return read_control(static_cast<u32>(channel));
  return RegisterStorage::read(offset, width);
}

void Sequencer::write(u64 offset, int width, u64 value) {
  check_width(width);
  const u32 word = static_cast<u32>(value);
  const u64 inside = offset - kChannelRegisters, channel = inside / kChannelStride;
  if (offset == kTriggerTypes) {  // setting a line's bit in one half clears it in the other
    const u32 others = static_cast<u32>(get(kTriggerTypes)) & ~(word << 16 | word >> 16);
    set(kTriggerTypes, others | word);
    return;
  }
  RegisterStorage::write(offset, width, value);
  if (offset == kBlockControl) write_main_control(word);
  if (offset == kHalt)
    for (u32 number = 0; number < kChannelCount; ++number)
      if (word >> 16 >> number & 1) cancel_run(number);
  if (offset >= kChannelRegisters && channel < kChannelCount)
    write_channel(static_cast<u32>(channel), inside % kChannelStride, word);
  run_next_program();
  update_interrupt_lines();
}

void Sequencer::write_main_control(u32 value) {
  SequencerControl block{value};
  if (block.abort && stalled_) cancel_run(queue_.front());
  while (block.reset && !queue_.empty()) cancel_run(queue_.back());
  if (block.enabled) set(kError, 0, 8);
  block.stopped = !block.enabled;
  set(kBlockControl, block.word);
}

u32 Sequencer::read_control(u32 channel) const {
  Control control{static_cast<u32>(get(at(channel, kControl)))};
  control.ready = !is_queued(channel);
  control.run = !control.ready || channels_[channel].is_run_pending;
  control.full = channels_[channel].is_full;
  return control.word;
}

void Sequencer::write_channel(u32 channel, u64 offset, u32 value) {
  switch (offset) {
    case kControl: write_control(channel, value); return;
    case kTimer: set_timer(channel); return;
    case kRingEntrySize:
      if (!(value & kLoadRingBit)) return;
      set(at(channel, kRingEntrySize), value & ~kLoadRingBit);
      set64(at(channel, kRingPosition), get64(at(channel, kRingAddress)));
      [[fallthrough]];
    case kRingConsumer: channels_[channel].is_full = false; return;
    default: return;
  }
}

// Writing 1 to the run bit starts a run, writing 0 does not stop it. Disabling a channel lets the current run finish.
void Sequencer::write_control(u32 channel, u32 value) {
  const Control control{value};
  Channel& state = channels_[channel];
  state.is_run_pending = (state.is_run_pending || control.run) && !is_queued(channel);
  if (!control.done_interrupt) state.has_finished = false;
  set_timer(channel);
  if (control.enabled) {
    if (state.is_run_pending) start(channel);
  } else {
    state.trigger.cancel();
    const bool runs =
        !queue_.empty() && queue_.front() == channel && (end_.is_set() || blocks_link_on_failure);
    if (!runs) cancel_run(channel);
  }
}

void Sequencer::set_timer(u32 channel) {
  const u32 period = static_cast<u32>(get(at(channel, kTimer)));
  Alarm& timer = channels_[channel].timer;
  if (!(period & kValidFlag) || !Control{static_cast<u32>(get(at(channel, kControl)))}.enabled)
    timer.cancel();
  else if (!timer.is_set())
    timer.set(((period & ~kValidFlag) + u64{1}) * kSecond / timer_rate);
}

// Starts the channels that are triggered by this line. The line's type selects the rising or the falling edge. A
// channel that names no lines uses the one with its own number. The run starts after the channel's delay, which is the
// lower half of kTriggerTimes. Its results get the time of the edge instead of the time of the run.
void Sequencer::set_trigger(u32 line, bool level) {
  const u32 bit = 1u << line;
  if (level == ((trigger_levels_ & bit) != 0)) return;
  trigger_levels_ ^= bit;
  const bool uses_falling_edge = get(kTriggerTypes) & bit;
  if (level == uses_falling_edge) return;
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    const Control control{static_cast<u32>(get(at(channel, kControl)))};
    const u64 named = get(at(channel, kTriggerLines)), lines = named ? named : u64{1} << channel;
    if (!control.enabled || !control.triggered || !(lines & bit)) continue;
    Channel& state = channels_[channel];
    if (state.trigger.is_set() || is_queued(channel)) {
      ++statistics[channel].lost_triggers;
      continue;
    }
    state.edge_time = chip_.ticks();
    state.trigger.set(ticks(get(at(channel, kTriggerTimes)) & 0xFFFF));
  }
}

void Sequencer::start_by_timer(u32 channel) {
  if (is_queued(channel))
    ++statistics[channel].lost_triggers;
  else
    start(channel);
}

void Sequencer::start(u32 channel) {
  channels_[channel].is_run_pending = false;
  queue_.push_back(channel);
  run_next_program();
}

void Sequencer::run_next_program() {
  const bool may_run = get(kBlockControl) & 1 && !(get(kHalt) & 1);
  if (queue_.empty() || end_.is_set() || stalled_ || !may_run) return;
  end_.set(execute(queue_.front()));
}

// Sends the whole program to the chips at once and stores their answers. The run ends after the returned time, which is
// how long a real link takes.
Time Sequencer::execute(u32 channel) {
  SequencerLink* const link = links_[channel];
  if (!link)
    throw std::runtime_error("nothing is connected to channel " + std::to_string(channel) +
                             " of a sequencer");
  const SerialSettings settings = settings_at(chip_, get64(at(channel, kSerialSettings)));
  const ProgramLength length{static_cast<u32>(get(at(channel, kProgramLength)))};
  const u64 program = get64(at(channel, kProgramAddress));
  const Time limit = serial_interface_ ? ticks(serial_interface_->get(kTimeLimitOffset)) : 0;

  const u64 edge_time = std::exchange(channels_[channel].edge_time, 0);
  time_ = edge_time ? edge_time : chip_.ticks();
  received_.clear();
  failure_ = Failure::none;
  Time time = 0;
  link->begin();
  for (u32 i = 0; i < length.words && failure_ == Failure::none; ++i) {
    const auto [answered, duration] =
        link->execute(chip_.load<u32>(program + 4 * u64{i}), settings, received_);
    time += duration;
    if (!answered) failure_ = Failure::no_answer;
    if (limit && time > limit) failure_ = Failure::timeout;
  }
  link->end();
  if (length.continues) set64(at(channel, kProgramAddress), program + 4 * u64{length.words});
  return time;
}

void Sequencer::finish() {
  const u32 channel = queue_.front();
  if (failure_ != Failure::none) {
    fail_run(channel);
  } else {
    queue_.pop_front();
    ++statistics[channel].runs;
    store_results(channel);
    // When a program that continues with each run has finished is not documented. The crown's driver needs this
    // interrupt when the ring is full.
    const ProgramLength length{static_cast<u32>(get(at(channel, kProgramLength)))};
    channels_[channel].has_finished = !length.continues || channels_[channel].is_full;
  }
  run_next_program();
  update_interrupt_lines();
}

void Sequencer::fail_run(u32 channel) {
  stalled_ = true;
  if (links_[channel]->on_nack()) return;
  cancel_run(channel);
  set(kError, u64{4} << channel | (failure_ == Failure::no_answer), 8);
  set(at(channel, kErrorTime), chip_.ticks(), 8);
}

void Sequencer::cancel_run(u32 channel) {
  if (!queue_.empty() && queue_.front() == channel) {
    end_.cancel();
    stalled_ = false;
  }
  std::erase(queue_, channel);
  channels_[channel].is_run_pending = false;
}

void Sequencer::store_results(u32 channel) {
  const u32 capacity = static_cast<u32>(get(at(channel, kRingCapacity)));
  if (!capacity) return;
  const u32 unit_words = static_cast<u32>(get(at(channel, kRingEntrySize)));
  std::vector<u32> entry;
  if (get(at(channel, kMode)) & kHasTimestampsBit)
    entry = {static_cast<u32>(time_ >> 32), static_cast<u32>(time_)};
  received_.resize(unit_words);
  entry.insert(entry.end(), received_.begin(), received_.end());
  if (entry.size() > capacity - unread_word_count(channel)) {
    ++statistics[channel].lost_results;
    return;
  }
  const u64 ring = get64(at(channel, kRingAddress));
  u64 index = (get64(at(channel, kRingPosition)) - ring) / sizeof(u32);
  for (const u32 word : entry) {
    chip_.store(ring + sizeof word * index, word);
    index = (index + 1) % capacity;
  }
  set64(at(channel, kRingPosition), ring + sizeof(u32) * index);
  channels_[channel].is_full = unread_word_count(channel) == 0;
}

u32 Sequencer::unread_word_count(u32 channel) const {
  const u32 capacity = static_cast<u32>(get(at(channel, kRingCapacity)));
  if (!capacity) return 0;
  if (channels_[channel].is_full) return capacity;
  const u64 distance = get64(at(channel, kRingPosition)) - get64(at(channel, kRingConsumer));
  return (static_cast<u32>(distance / sizeof(u32)) + capacity - 1) % capacity;
}

u32 Sequencer::pending_events(bool done) const {
  u32 pending_events = 0;
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    const Control control{static_cast<u32>(get(at(channel, kControl)))};
    if (done ? !control.done_interrupt : !control.threshold_interrupt) continue;
    const u32 entry_words = static_cast<u32>(get(at(channel, kRingEntrySize))) +
                            2 * (get(at(channel, kMode)) & kHasTimestampsBit);
    const bool happened =
        done ? channels_[channel].has_finished
             : entry_words && unread_word_count(channel) >= entry_words * std::max(1u, +control.threshold);
    pending_events |= u32{happened} << 2 * channel;
  }
  return pending_events;
}

void Sequencer::update_interrupt_lines() {
  chip_.set_interrupt_line(lines_.done, pending_events(true));
  chip_.set_interrupt_line(lines_.threshold, pending_events(false));
  chip_.set_interrupt_line(lines_.error, get(kError, 8));
}

}  // namespace soc
