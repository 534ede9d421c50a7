// A chip that measures at its own rate, stores samples in a FIFO and raises its data-ready pin when enough samples are
// waiting. The model of a particular chip converts the simulated world to samples, and sets the rate, the watermark and
// the state of the FIFO when its registers are written.
#pragma once
#include <deque>

#include "soc/alarm.h"
#include "soc/chip_with_registers.h"

namespace soc {

class ChipWithFifo : public ChipWithRegisters {
 public:
  std::function<void(bool level)> data_ready;  // output of the pin
  std::function<void(Time now)> on_sample;     // called for each sample, for tests that compare them
  u64 lost = 0;                                // samples lost because the FIFO was full

 protected:
  ChipWithFifo(ChipInterface& chip, const RegisterLayout& layout, u32 capacity)
      : ChipWithRegisters(layout),
        chip_(chip),
        capacity_(capacity),
        next_sample_(chip, [this] { sample(); }) {}

  // Measures the current state of the world. Returns the values of one sample, in the order in which the FIFO is read.
  virtual std::vector<u32> measure(Time now) = 0;

  void set_sample_period(Time period);  // takes effect after the next sample; 0: stops measuring
  void set_watermark(u32 values);
  void enable_fifo(bool on);  // if off, the chip measures, but the FIFO stays empty
  u32 level() const { return static_cast<u32>(fifo_.size()); }  // number of values
  u32 pop_value(u32 when_empty = 0);
  void flush();

 private:
  void sample();
  void update_interrupt_pin();

  ChipInterface& chip_;
  const u32 capacity_;  // number of values
  Alarm next_sample_;
  std::deque<u32> fifo_;
  Time period_ = 0;
  bool is_fifo_enabled_ = true;
  u32 watermark_ = 0;  // 0: the pin stays low
  bool is_ready_ = false;
};

}  // namespace soc
