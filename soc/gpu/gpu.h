// The GPU as its coprocessor sees it. It computes nothing: a data master that is started is busy for as long as its
// work says, and then interrupts. Each data master has a class of its own.
#pragma once
#include <functional>
#include <vector>

#include "soc/gpu/buffer_manager.h"
#include "soc/gpu/compute.h"
#include "soc/gpu/handshakes.h"
#include "soc/gpu/pixel.h"
#include "soc/gpu/vertex.h"

namespace soc {

class Gpu : public GpuHandshakes {
 public:
  explicit Gpu(Surroundings& chip);

  // What the registers of a data master tell it to do.
  struct Work {
    u32 data_master;
    Time duration;
    u64 identifier;
  };
  // From a start to the end, or to a stop: then the rest of the work is another run.
  struct Run {
    u32 data_master, instance;
    u64 identifier;
    Time begin, end;
    bool was_stopped;
  };
  // What becomes of work. It ends, unless somebody says otherwise.
  enum class Fate { kEnds, kHangs, kFaults };
  std::function<Fate(u64 identifier)> fate = [](u64) { return Fate::kEnds; };

  std::vector<Run> runs;                           // in the order of their ends
  std::function<void(const Work& work)> on_start;  // not when it goes on after a stop

  Time start_up = 300;  // of vertex and pixel work, which can still be taken back then

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  void raise(u32 interrupts);
  void note_times(u32 data_master, Time begin, Time end);
  void fault(u32 data_master, u32 instance);  // work there reaches for memory that it has not

  // It is on unless somebody switches it off. Then it forgets everything, and no access to it ends.
  void set_power(bool on);
  u64 megahertz = 800;  // its clock, as far as it counts cycles; work takes as long as it says

  Surroundings& chip;
  GpuBufferManager buffers;                     // has a window of its own
  std::map<std::pair<u32, u64>, GpuJob*> jobs;  // by data master and instance
  GpuVertex vertex;
  GpuPixel pixel;
  GpuCompute compute;

 private:
  void check_power(u64 offset) const;
  u64 read_port();

  u32 status_ = 0;
  bool is_on_ = true;
};

}  // namespace soc
