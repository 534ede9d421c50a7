// The GPU as its coprocessor sees it. It computes nothing: a data master that is started is busy for as long as its
// work says, and then interrupts.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "soc/core/core.h"
#include "soc/interrupt_controller.h"
#include "soc/storage.h"

namespace soc {

class Gpu : public Storage {
 public:
  Gpu(Core& core, InterruptController& interrupts) : core_(core), interrupts_(interrupts) {}

  // What the registers of a data master tell it to do.
  struct Work {
    Time duration;
    u64 identifier;
  };
  struct Run {
    u32 data_master;
    u64 identifier;
    Time begin, end;
  };
  std::vector<Run> runs;  // in the order of their ends
  std::function<void(const Work& work)> on_start;

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  void start_compute();
  void raise(u32 interrupts);

  Core& core_;
  InterruptController& interrupts_;
  u32 status_ = 0;
  bool is_computing_ = false;
};

}  // namespace soc
