#include "soc/fifo_chip.h"

namespace soc {

void FifoChip::set_period(Time period) {
  if (period == period_) return;
  period_ = period;
  if (period)
    next_sample_.set(period);
  else
    next_sample_.cancel();
}

void FifoChip::set_watermark(u32 values) {
  watermark_ = values;
  update_pin();
}

u32 FifoChip::take(u32 when_empty) {
  if (fifo_.empty()) return when_empty;
  const u32 value = fifo_.front();
  fifo_.pop_front();
  update_pin();
  return value;
}

void FifoChip::flush() {
  fifo_.clear();
  update_pin();
}

void FifoChip::sample() {
  next_sample_.set(period_);
  const std::vector<u32> values = measure(chip_.now());
  if (fifo_.size() + values.size() > capacity_)
    ++lost;
  else
    fifo_.insert(fifo_.end(), values.begin(), values.end());
  update_pin();
}

void FifoChip::update_pin() {
  const bool ready = watermark_ && fifo_.size() >= watermark_;
  if (ready == is_ready_) return;
  is_ready_ = ready;
  if (data_ready) data_ready(ready);
}

}  // namespace soc
