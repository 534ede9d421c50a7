// Makes of a data set's compressed data what the hardware reads, on a thread of its own.
#pragma once
#include <functional>
#include <vector>

#include "display/blocks/subpixels/dataset.h"
#include "display/library/scheduler.h"

class SPUCBackground {
 public:
  enum State : u32 {
    kIdle,
    kGetData,
    kDecompress,
    kDoneDecompress,
    kEdtParsed,
    kKwtcComp,
    kDoneKwtcComp,
  };
  using Completion = std::function<void(bool is_good)>;  // on the worker's thread, which is idle by then

  void init(Completion completion);
  void set_background_state(State state);
  void start(SPUCDataset& dataset, std::vector<u8> compressed);  // only while it is idle
  void wait_until_idle();

 private:
  void run();
  bool build();

  Ref<UPAsynchronousScheduler> worker_;
  Completion completion_;
  u32 state_ = kIdle;  // changed atomically
  SPUCDataset* dataset_ = nullptr;
  std::vector<u8> compressed_;
};
