// Converts the compressed data of a subpixel correction to the format of the hardware, on a separate thread.
#pragma once
#include <functional>
#include <vector>

#include "display/blocks/subpixels/dataset.h"
#include "display/library/scheduler.h"

class SPUCBackground {
 public:
  enum State : u32 {
    kIdle,
    kReadingData,
    kDecompressing,
    kDecompressed,
    kParsing,
    kEncoding,
    kEncoded,
  };
  // Called on the worker's thread, after the state has become idle.
  using Completion = std::function<void(bool is_valid)>;

  void init(Completion completion);
  void set_background_state(State state);
  // Must only be called while the state is idle.
  void start(SPUCDataset& dataset, std::vector<u8> compressed);
  // Waits until the worker has ended. Does not wait for stored data that the host has not returned yet: the host may
  // make the call that leads here before it returns them.
  void wait_until_idle();

 private:
  void run();
  bool build();

  Ref<UPAsynchronousScheduler> worker_;
  Completion completion_;
  u32 state_ = kIdle;  // a State; accessed atomically
  SPUCDataset* dataset_ = nullptr;
  std::vector<u8> compressed_;
};
