#include "hub/sensors/inertial/fifo_reader.h"

void FifoReader::arm() {
  sequence_[0] = set_read_address(layout_.number);
  sequence_[1] = read_bytes(frame_size());
  interrupt_.arm(sequence_, layout_.frames);
  update();
}

void FifoReader::disarm() {
  interrupt_.disarm();
  interrupt_.set_expected_period(0);
}

bool FifoReader::pop_frame(u64& time) {
  if (!interrupt_.pop_frame(std::span(frame_).first(frame_size()), time)) return false;
  last_frame_ = time;
  return true;
}

bool FifoReader::set_entry_interval(u32 interval) {
  const u32 before = std::exchange(interval_, interval);
  update();
  return before != interval;
}

void FifoReader::update() {
  if (!interrupt_.is_armed()) return;
  const u32 frames = new_watermark_.is_pending ? 1 : frames_per_wakeup();
  interrupt_.set_frames_per_interrupt(frames);
  interrupt_.set_expected_period(u64{frames} * watermark_ * interval_);
}

void FifoReader::request_watermark(u32 entries) {
  entries = std::clamp(entries, 1u, layout_.max_entries);
  new_watermark_.argument = entries;
  if (entries != watermark_ && !std::exchange(new_watermark_.is_pending, true)) requested_ = HMX_get_time();
  update();
}

bool FifoReader::set_entries_per_wakeup(u32 entries) {
  const u32 before = std::exchange(wanted_, entries) / watermark_;
  update();
  return before != entries / watermark_;
}
