#include "soc/chip_with_fifo.h"

namespace soc {

void ChipWithFifo::set_sample_period(Time period) {
  period_ = period;
  if (!period)
    next_sample_.cancel();
  else if (!next_sample_.is_set())
    next_sample_.set(period);
}

void ChipWithFifo::set_watermark(u32 values) {
  watermark_ = values;
  update_interrupt_pin();
}

u32 ChipWithFifo::pop_value(u32 when_empty) {
  if (fifo_.empty()) return when_empty;
  const u32 value = fifo_.front();
  fifo_.pop_front();
  update_interrupt_pin();
  return value;
}

void ChipWithFifo::enable_fifo(bool on) {
  is_fifo_enabled_ = on;
  if (!on) flush();
}

void ChipWithFifo::flush() {
  fifo_.clear();
  update_interrupt_pin();
}

void ChipWithFifo::sample() {
  next_sample_.set(period_);
  const std::vector<u32> values = measure(chip_.now());
  if (!is_fifo_enabled_) return;
  if (on_sample && !values.empty()) on_sample(chip_.now());
  if (fifo_.size() + values.size() > capacity_)
    ++lost;
  else
    fifo_.insert(fifo_.end(), values.begin(), values.end());
  update_interrupt_pin();
}

void ChipWithFifo::update_interrupt_pin() {
  const bool ready = watermark_ && fifo_.size() >= watermark_;
  if (ready == is_ready_) return;
  is_ready_ = ready;
  if (data_ready) data_ready(ready);
}

}  // namespace soc
