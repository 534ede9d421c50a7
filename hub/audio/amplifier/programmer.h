// Writes waveforms and register sequences into the amplifier's memory, some registers at a time, so that others have their
// turn meanwhile.
#pragma once
#include "common/value_ring.h"
#include "hub/audio/amplifier/power.h"
#include "hub/audio/assets/store.h"
#include "hub/framework/run_loops/run_loop.h"

class AmplifierProgrammer {
 public:
  constexpr explicit AmplifierProgrammer(AmplifierPower& power) : power_(power) {}

  void init(RunLoop& run_loop);
  void start();  // the chip is ready
  void stop();
  void begin_again();  // the chip has forgotten everything
  IoStatus take_waveform(Bytes asset);
  IoStatus take_sequence(Bytes asset);

  // What is under way, or has failed.
  enum State : u32 { kIdle, kStart, kWriting, kTrigger, kDone };
  State state = kIdle;
  u32 index = 0;  // a sequence has 1 in the upper half

 private:
  struct Request {
    bool is_sequence;
    u32 number;
  };

  IoStatus request_async_programming(const Request& request);
  AssetStore& store() const;
  void step();
  IoStatus prepare();
  IoStatus write_some();
  IoStatus write_words(u32 first, u32 count);
  u32 word_at(u32 place) const;
  IoStatus configure_trigger();
  void finish_asset();
  IoStatus unlock();
  void finish(bool has_failed);

  AmplifierPower& power_;
  ValueRing<Request, 10> requests_;
  Request current_{};
  bool is_ready_ = false, is_running_ = false, holds_top_ = false, holds_asset_ = false;

  Bytes data_{};
  u32 address_ = 0, written_ = 0, failures_ = 0;  // words; in a row
  u64 pause_ = 0;
  TimerRunLoopEventSource step_{};
};
