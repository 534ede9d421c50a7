// The small processor that runs the display's frames. It takes frames from its queue when they are due, writes the
// registers listed in their commands, and reports through its mailbox when they are on the panel.
#pragma once
#include <deque>
#include <string_view>

#include "soc/chip.h"

namespace soc {

class FrameController {
 public:
  // `registers`: the display pipe's registers, which include this processor's memory and registers. `write`: writes a
  // register of the pipe.
  explicit FrameController(Chip& chip, Storage& registers, std::function<void(u64 offset, u32 value)> write);

  bool owns(u64 offset) const;
  // Writes a register. Must be called instead of storing the value if owns() accepts the offset.
  void write(u64 offset, u32 value);
  u64 read(u64 offset);  // reads a register; must be called if counts() accepts the offset
  bool counts(u64 offset) const {
    return offset == kClockLow || offset == kClockHigh || offset == kMailboxRead;
  }

  void lose_power();  // call it after the pipe's registers have been cleared

  bool is_normal() const { return is_normal_; }
  void frame_shown(u32 frame);
  void tell_event(u32 kind, u32 code, u32 value = 0);  // reports an event of the pipe
  // Writes a line to its log, or reports a fatal error. `place`: offset of the text in words.
  void say(std::string_view text, bool is_fatal = false, u32 place = 0);

  u32 frames = 0;              // number of frames run
  u32 counted_frames = 0;      // number of frames for which the firmware requested that wear be counted
  bool is_stuck = false;       // does not change its mode any more
  bool loses_frame = false;    // ignores the next frame
  bool tells_figures = false;  // reports figures for each frame

 private:
  static constexpr u64 kClockLow = 0x4'4020, kClockHigh = 0x4'4024, kMailboxRead = 0x1'0044;

  void reset_registers();
  void take_frame(u32 entry);
  void forget_frames() { ++starts_; }  // discards frames that are not due yet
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
  u32 counts_ = 0;  // bit n: count the wear of frame n
  std::deque<u32> outbox_;
};

}  // namespace soc
