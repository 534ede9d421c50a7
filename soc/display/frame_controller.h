// The small processor that runs the display's frames, as the firmware sees it. It takes frames from its queue when their time
// has come, writes the registers that their commands name, and tells through its mailbox when they are on the glass.
#pragma once
#include <deque>
#include <string_view>

#include "soc/chip.h"

namespace soc {

class FrameController {
 public:
  // The display's registers, in which its memories and its own ones lie.
  explicit FrameController(Chip& chip, Storage& registers, std::function<void(u64 offset, u32 value)> write);

  bool owns(u64 offset) const;
  void write(u64 offset, u32 value);  // instead of storing it
  u64 read(u64 offset);               // one that `counts`
  bool counts(u64 offset) const {
    return offset == kClockLow || offset == kClockHigh || offset == kMailboxRead;
  }

  void lose_power();  // with the registers, which are lost already

  bool is_normal() const { return is_normal_; }
  void frame_shown(u32 frame);
  void tell_event(u32 kind, u32 code, u32 value = 0);  // that has happened to the pipe
  // In its log, or as the last thing that it does. The text lies so many words behind the first one.
  void say(std::string_view text, bool is_fatal = false, u32 place = 0);

  u32 frames = 0;              // that it has run
  u32 counted_frames = 0;      // whose wear it was to have counted
  bool is_stuck = false;       // and does not change its mode any more
  bool loses_frame = false;    // the next one
  bool tells_figures = false;  // of each frame

 private:
  static constexpr u64 kClockLow = 0x4'4020, kClockHigh = 0x4'4024, kMailboxRead = 0x1'0044;

  void reset_registers();
  void take_frame(u32 entry);
  void forget_frames() { ++starts_; }  // that wait for their time
  void run_command(u64 address, u32 words);
  void tell(u32 command);
  void update_line();
  u32 word(u64 offset) const { return static_cast<u32>(registers_.get(offset)); }
  u64 now() const;

  Chip& chip_;
  Storage& registers_;
  const std::function<void(u64 offset, u32 value)> write_;
  bool is_normal_ = false;
  u32 starts_ = 0;
  u32 next_slot_ = 0, next_entry_ = 0, next_event_ = 0;
  u32 counts_ = 0;  // a bit for each frame that is to be counted
  std::deque<u32> outbox_;
};

}  // namespace soc
