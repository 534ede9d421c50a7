// Base class of the optical front ends. These chips illuminate the skin and measure the reflected light. The firmware
// sends lists of commands; then the chip measures periodically and signals when a frame can be read.
#pragma once
#include <deque>
#include <map>
#include <span>
#include <vector>

#include "soc/alarm.h"
#include "soc/sense/skin.h"
#include "soc/spi_chip.h"

namespace soc {

// Returns the bytes as words, in the order of the transfer.
std::vector<u16> words_of(std::span<const std::byte> bytes);

class FrontEndChip : public SpiChip {
 public:
  FrontEndChip(ChipInterface& chip, Skin& skin);

  std::function<void(bool level)> frame_is_ready = [](bool) {};
  void set_power(bool on);  // `on`: the chip has power and its reset is released

  u16 faults = 0;            // status bits that are set with the next frame
  u32 wrong_answers = 0;     // number of next answers with a wrong checksum
  u32 empty_frames = 0;      // number of next frames whose samples are marked as not measured
  u32 misplaced_frames = 0;  // number of next frames with a sample of a wrong slot
  bool is_silent = false;    // the chip no longer signals frames

  u16 get(u32 page, u32 address) const;
  bool is_measuring() const { return state_ == State::measuring; }

  void select() override;
  u32 exchange(u32 word, u32 bits) override;
  void deselect() override;

 protected:
  using Registers = std::map<u32, u16>;  // by page and address

  virtual u32 sample_port_number() const { return 0xF0; }
  virtual u32 status_register_number() const { return 0x00; }
  // Returns the values of the registers after a reset; also resets the state of the chip.
  virtual Registers reset_values() = 0;
  virtual void write(u16& stored, u32 number, u16 value) = 0;
  // Returns whether a change of the register `number` takes effect with the next frame.
  virtual bool is_register_latched_per_frame(u32 number) const = 0;
  virtual bool is_run_requested() const = 0;
  virtual Time period() const = 0;
  virtual void on_frame_measured() {}
  // `is_configured` is true for the first frame after a change of the settings.
  virtual std::vector<u16> measure(bool is_configured) = 0;
  virtual std::vector<u16> port(u32 number) const;  // content of ports that don't return measurements
  // Returns whether the chip accepts commands while it sends an answer.
  virtual bool accepts_commands_while_answering() const { return true; }

  // The light that a group of photodiodes measures while the chip's LEDs are off (`dark`) and on (`lit`), as a share of
  // the range at the lowest gain.
  struct Light {
    double dark, lit;
  };
  Light light(double sent, u32 photodiode = 0, bool is_infrared = false);
  // Signals the firmware after this delay, so that it reads the chip's state.
  void signal_firmware_after(Time delay) { start_.set(delay); }
  Registers registers_;
  std::map<u32, std::vector<u16>> ports_;  // for each port: the words written to it

 private:
  u16 exchange_halfword(u16 sent);
  u16 next_answer_word();
  void receive_word(u16 sent);
  void execute_command(u16 command);
  void update_run_state();

  ChipInterface& chip_;
  Skin& skin_;
  Alarm start_, frame_;
  enum class State { off, idle, measuring } state_ = State::off;
  bool is_configured_ = false;  // whether the settings have changed since the last frame

  // State of the current command list
  u32 page_ = 0, address_ = 0;
  u32 writes_left_ = 0;
  std::deque<u16> answers_;
  // 0 until the command that ends the list of commands sets this to 1. Each further word adds 1.
  u32 since_end_ = 0;
  u16 sum_sent_ = 0, sum_answered_ = 0;
  u32 port_left_ = 0;  // number of words that the current kWriteToPort command still writes
  bool was_fetched_ = false, has_new_settings_ = false;
};

}  // namespace soc
