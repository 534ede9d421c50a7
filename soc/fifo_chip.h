// A chip that measures at a rate of its own, keeps its samples in a FIFO and raises its data-ready pin when enough of
// them wait. The model of a chip says what a sample is, from a world in physical units, and which of its registers set
// rate, watermark and FIFO.
#pragma once
#include <deque>

#include "soc/alarm.h"
#include "soc/register_chip.h"

namespace soc {

class FifoChip : public RegisterChip {
 public:
  std::function<void(bool level)> data_ready;  // where its pin leads
  std::function<void(Time now)> on_sample;     // for who compares what arrives elsewhere
  u64 lost = 0;                                // samples that found the FIFO full

 protected:
  FifoChip(Surroundings& chip, const RegisterLayout& layout, u32 capacity)
      : RegisterChip(layout), chip_(chip), capacity_(capacity), next_sample_(chip, [this] { sample(); }) {}

  // One sample of the world as it is now, in the order in which the FIFO is read.
  virtual std::vector<u32> measure(Time now) = 0;

  void set_period(Time period);  // from the next sample on; 0: it rests
  void set_watermark(u32 values);
  void keep_samples(bool on);  // else its FIFO stays empty, while it goes on measuring
  u32 level() const { return static_cast<u32>(fifo_.size()); }  // values
  u32 take(u32 when_empty = 0);
  void flush();

 private:
  void sample();
  void update_pin();

  Surroundings& chip_;
  const u32 capacity_;  // values
  Alarm next_sample_;
  std::deque<u32> fifo_;
  Time period_ = 0;
  bool keeps_ = true;
  u32 watermark_ = 0;  // 0: the pin stays low
  bool is_ready_ = false;
};

}  // namespace soc
