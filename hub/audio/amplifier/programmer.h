// Writes waveforms and register sequences into the amplifier's memory. It writes only some registers at a time, so that
// other work of the run loop is not delayed.
#pragma once
#include "common/value_ring.h"
#include "hub/audio/amplifier/power.h"
#include "hub/audio/assets/store.h"
#include "hub/framework/run_loops/run_loop.h"

class AmplifierProgrammer {
 public:
  constexpr explicit AmplifierProgrammer(AmplifierPower& power) : power_(power) {}

  void init(RunLoop& run_loop);
  void start();  // call after each start of the chip, which clears its memory
  void stop();
  bool has_started() const { return is_ready_; }
  bool is_running() const { return is_running_; }
  IoStatus prepare_waveform(Bytes asset);
  IoStatus prepare_sequence(Bytes asset);

  // The current step of the programming. After a failure, this is the step that has failed.
  enum State : u32 { kIdle, kPreparing, kWriting, kConfiguringTrigger, kDone };
  State state = kIdle;
  u32 asset_index = 0;  // number of the asset; bit 16 is set for a sequence

 private:
  struct Request {
    bool is_sequence;
    u32 number;
  };

  void start_next();
  void reprogram_all();
  IoStatus request_async_programming(const Request& request);
  AssetStore& asset_store() const;
  void step();
  IoStatus prepare();
  IoStatus write_next_words();
  IoStatus write_words(u32 first, u32 count);
  u32 word_at(u32 word_index) const;
  IoStatus configure_trigger();
  void finish_asset();
  IoStatus unlock();
  void finish(bool has_failed);

  AmplifierPower& power_;
  ValueRing<Request, 10> requests_;
  Request current_{};
  bool is_ready_ = false, is_running_ = false, holds_asset_ = false;

  Bytes data_{};
  u32 address_ = 0, written_ = 0, failures_ = 0;  // `address_` and `written_` in words
  u64 pause_ = 0;
  TimerRunLoopEventSource step_{};
};
