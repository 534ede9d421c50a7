// Model of the register-transfer sequencer. Each of its channels sends a program of words from memory over a link and
// writes the received words, with a time stamp, to a ring buffer in memory. A run is started by software, the channel's
// timer or an external line. The link serves the channels in the order in which they were started; a run takes as long
// as the link needs for its words.
#pragma once
#include <array>
#include <deque>

#include "soc/alarm.h"
#include "soc/sequencer_link.h"
#include "soc/storage.h"

namespace soc {

class Sequencer : public RegisterStorage {
 public:
  static constexpr u64 kRegisterWindowSize = 0x1000;
  static constexpr u32 kChannelCount = 16;
  struct InterruptLines {  // specifiers of the interrupt lines
    u32 done, threshold, error;
  };

  // If `serial_interface` is given, one of its registers limits the duration of a run.
  Sequencer(ChipInterface& chip, InterruptLines lines, const RegisterStorage* serial_interface = nullptr);

  void connect(SequencerLink& link) { links_.fill(&link); }
  void connect(u32 channel, SequencerLink& link) { links_[channel] = &link; }
  void set_trigger(u32 line, bool level);  // sets the level of an external line

  // Counts for one channel
  struct Statistics {
    u64 runs = 0;
    u64 lost_triggers = 0;  // number of triggers by a line or the timer that came during a run
    u64 lost_results = 0;   // results that did not fit into the ring buffer
  };
  std::array<Statistics, kChannelCount> statistics;
  // Whether a failed channel blocks the link until the driver aborts all channels.
  bool blocks_link_on_failure = false;
  u32 timer_rate = 24'000'000;  // frequency of the channels' timers in Hz

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  enum class Failure { none, no_answer, timeout };
  struct Channel {
    Channel(Sequencer& sequencer, u32 number);

    Alarm timer, trigger;
    u64 edge_time = 0;            // time of the edge that triggered the channel, in ticks; 0: none
    bool is_run_pending = false;  // whether the channel was started, but is not enabled yet
    bool has_finished = false;
    bool is_full = false;  // whether its ring buffer is full
  };

  u64 get64(u64 offset) const { return get(offset) | get(offset + 4) << 32; }
  void set64(u64 offset, u64 value);
  bool is_queued(u32 channel) const;

  u32 read_control(u32 channel) const;
  void write_control(u32 channel, u32 value);
  void write_channel(u32 channel, u64 at, u32 value);
  void write_main_control(u32 value);
  void set_timer(u32 channel);

  void start_by_timer(u32 channel);
  void start(u32 channel);
  void run_next_program();
  Time execute(u32 channel);
  void finish();
  void fail_run(u32 channel);
  void cancel_run(u32 channel);

  void store_results(u32 channel);
  u32 unread_word_count(u32 channel) const;
  // Returns a status register with a bit for each channel. The bit is set if the channel's run has finished (`done`),
  // or if the number of its results has reached the threshold (not `done`).
  u32 pending_events(bool done) const;
  void update_interrupt_lines();

  ChipInterface& chip_;
  const InterruptLines lines_;
  const RegisterStorage* const serial_interface_;
  std::array<SequencerLink*, kChannelCount> links_{};
  std::deque<Channel> channels_;

  std::deque<u32> queue_;  // the channels that were started; the first one is running
  Alarm end_;              // end of the current run
  u64 time_ = 0;           // time stamp of the current results, in ticks
  std::vector<u32> received_;
  Failure failure_ = Failure::none;
  bool stalled_ = false;  // set until the driver of the link has recovered the sequencer
  u32 trigger_levels_ = 0;
};

}  // namespace soc
