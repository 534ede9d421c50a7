// Model of the crown's optical sensor. Eight pixels see a pattern on the rotating part, which repeats fifty times in a
// turn. The sensor signals periodically that a frame can be read, at the rate that the firmware sets.
#pragma once
#include <array>
#include <vector>

#include "soc/alarm.h"
#include "soc/spi_chip.h"

namespace soc {

class Merva : public SpiChip {
 public:
  explicit Merva(ChipInterface& chip);

  // Returns the crown's angle in degrees.
  std::function<double(double seconds)> angle = [](double) { return 0.0; };
  double reflectance = 1;  // reflectance of the bright parts of the pattern
  u16 faults = 0;          // status bits that are set with the next frame
  u16 identity = 0xA9;     // the lowest bit is the chip's revision, 0 or 1
  bool is_silent = false;  // the sensor no longer signals frames

  std::function<void(bool level)> frame_is_ready = [](bool) {};
  // `on`: the chip has power and its reset is released. Otherwise, it has no settings and does not answer.
  void set_power(bool on);

  u16 get(u32 address) const { return registers_[address % kRegisterCount]; }
  u64 frames = 0;  // number of frames that were read

  void select() override;
  u32 exchange(u32 word, u32 bits) override;
  void deselect() override;

 private:
  static constexpr u32 kRegisterCount = 16;

  void reset();
  u16 exchange_halfword(u16 sent);
  void receive_word(u16 sent);
  void write(u32 address, u16 value);
  void measure();
  void update_frame_timer();

  ChipInterface& chip_;
  Alarm frame_;
  bool is_on_ = false;
  std::array<u16, kRegisterCount> registers_{};

  // State of the current transfer
  std::vector<u16> answers_;
  std::size_t answered_ = 0;
  u32 address_ = 0, writes_left_ = 0;
  bool has_begun_ = false, is_fetched_ = false;
};

}  // namespace soc
