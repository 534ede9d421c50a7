// Model of the small processor that shows the display's frames in normal mode. It takes frames from its queue when they
// are due, writes the registers that their commands contain, and reports through its mailbox when the frames are
// displayed.
#pragma once
#include <deque>
#include <string_view>

#include "soc/chip.h"

namespace soc {

class FrameController {
 public:
  static constexpr Time kFramePeriod = kSecond / 60;

  // `registers` contains all registers of the display pipe, including those of this processor and its memory. `write`
  // is called to write a register of the pipe.
  explicit FrameController(Chip& chip, RegisterStorage& registers,
                           std::function<void(u64 offset, u32 value)> write);

  bool has_register(u64 offset) const;
  // Writes a register of this processor. Must be called for all offsets that `has_register` accepts.
  void write(u64 offset, u32 value);
  u64 read(u64 offset);  // reads a register; must be called for all offsets that `counts` accepts
  bool counts(u64 offset) const {
    return offset == kClockLowRegister || offset == kClockHighRegister || offset == kMailboxReadRegister;
  }

  void power_off();  // clear the pipe's registers first, because this call sets some of them

  bool is_in_normal_mode() const { return is_normal_; }
  void on_frame_shown(u32 frame, Time start);          // `start`: when the panel began to show the frame
  void send_event(u32 kind, u32 code, u32 value = 0);  // sends the firmware an event
  // Sends the firmware a log line or a fatal error. `place` is the offset of the text in the processor's memory, in
  // words.
  void send_log_line(std::string_view text, bool is_fatal = false, u32 place = 0);

  u32 frames = 0;  // number of frames whose commands were executed
  // Number of displayed frames that the firmware had marked to be counted for the panel's wear.
  u32 counted_frames = 0;
  bool is_stuck = false;            // if true, the processor no longer changes its mode
  bool drops_next_frame = false;    // if true, the next frame is ignored
  bool reports_frame_info = false;  // if true, the time of each displayed frame is reported
  std::string_view last_log_line;   // if not empty, the processor sends this line just before it stops

 private:
  static constexpr u64 kClockLowRegister = 0x4'4020, kClockHighRegister = 0x4'4024,
                       kMailboxReadRegister = 0x1'0044;

  bool runs() const;  // false: held in reset or off
  void reset_registers();
  void change_mode();
  void schedule_frame(u32 entry);
  void discard_frames() { ++starts_; }  // discards all frames that are not due yet
  void run_command(u64 address, u32 words);
  void send_command(u32 command);
  void update_interrupt_lines();
  u32 word(u64 offset) const { return static_cast<u32>(registers_.get(offset)); }
  u64 to_controller_time(Time time) const;
  u64 now() const { return to_controller_time(chip_.core.now()); }

  Chip& chip_;
  RegisterStorage& registers_;
  const std::function<void(u64 offset, u32 value)> write_;
  bool is_normal_ = false;
  u32 starts_ = 0, power_losses_ = 0;
  u32 next_slot_ = 0, next_entry_ = 0, next_event_ = 0;
  u32 counts_ = 0;  // bit n is set if frame n counts for the panel's wear
  std::deque<u32> outbox_;
};

}  // namespace soc
