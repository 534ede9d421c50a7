// The register-transfer sequencer: each of its channels sends a program of words from memory over a link and writes
// what comes back, with the time, into a ring in memory. Software, the channel's timer or an external line starts it.
// The link serves one channel after the other, in the order in which they were started, and each for as long as its
// words take.
#pragma once
#include <array>
#include <deque>

#include "soc/alarm.h"
#include "soc/sequencer_link.h"
#include "soc/storage.h"

namespace soc {

class Sequencer : public Storage {
 public:
  static constexpr u64 kSize = 0x1000;
  static constexpr u32 kChannels = 16;
  struct Lines {  // specifiers
    u32 done, threshold, error;
  };

  // The serial interface's registers set how long a run may take.
  Sequencer(Surroundings& chip, Lines lines, const Storage* serial_interface = nullptr);

  void connect(SequencerLink& link) { links_.fill(&link); }
  void connect(u32 channel, SequencerLink& link) { links_[channel] = &link; }
  void set_trigger(u32 line, bool level);  // an external line

  // Of a channel.
  struct Statistics {
    u64 runs = 0;
    u64 lost_triggers = 0;  // of a line or the timer, while it still ran
    u64 lost_results = 0;   // of runs that found the ring full
  };
  std::array<Statistics, kChannels> statistics;
  bool holds_on = false;        // a channel that has failed leaves its link only when all are aborted
  u32 timer_rate = 24'000'000;  // Hz, of the channels' timers

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  enum class Failure { none, unanswered, too_long };
  struct Channel {
    Channel(Sequencer& sequencer, u32 number);

    Alarm timer, trigger;
    u64 edge = 0;            // ticks: of the line that has triggered it; 0: none has
    bool wants_run = false;  // until it is enabled
    bool has_finished = false;
    bool is_full = false;  // its ring
  };

  u64 pair(u64 offset) const { return get(offset) | get(offset + 4) << 32; }
  void set_pair(u64 offset, u64 value);
  bool is_queued(u32 channel) const;

  u32 read_control(u32 channel) const;
  void write_control(u32 channel, u32 value);
  void write_channel(u32 channel, u64 at, u32 value);
  void write_block(u32 value);
  void set_timer(u32 channel);

  void start_by_itself(u32 channel);
  void start(u32 channel);
  void serve_next();
  Time execute(u32 channel);
  void finish();
  void fail(u32 channel);
  void release(u32 channel);

  void store_results(u32 channel);
  u32 unread_words(u32 channel) const;
  u32 events(bool done) const;  // as the status registers show them
  void update_lines();

  Surroundings& chip_;
  const Lines lines_;
  const Storage* const serial_interface_;
  std::array<SequencerLink*, kChannels> links_{};
  std::deque<Channel> channels_;

  std::deque<u32> queue_;  // the channels that were started; the first one runs
  Alarm end_;              // of its run
  u64 time_ = 0;           // of its results, in ticks
  std::vector<u32> received_;
  Failure failure_ = Failure::none;
  bool stalled_ = false;  // until the driver of the link has recovered it
  u32 trigger_levels_ = 0;
};

}  // namespace soc
