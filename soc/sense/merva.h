// The crown's sensor: eight pixels look at a pattern on the part that turns, fifty periods around. At the rate that it is
// told it calls for a frame of theirs to be fetched.
#pragma once
#include <array>
#include <vector>

#include "soc/alarm.h"
#include "soc/spi_chip.h"

namespace soc {

class Merva : public SpiChip {
 public:
  explicit Merva(Surroundings& chip);

  std::function<double(double seconds)> angle = [](double) { return 0.0; };  // of the crown, in degrees
  double reflectance = 1;                                                    // of the pattern's bright parts
  u16 faults = 0;          // bits of the status that come up with the next frame
  u16 identity = 0xA9;     // its lowest bit is free
  bool is_silent = false;  // it calls for nothing any more

  std::function<void(bool level)> frame_is_ready = [](bool) {};
  void set_reset(bool level);  // low: the chip forgets everything

  u16 get(u32 address) const { return registers_[address % kRegisters]; }
  u64 frames = 0;  // that were fetched

  void select() override;
  u32 exchange(u32 word, u32 bits) override;
  void deselect() override;

 private:
  static constexpr u32 kRegisters = 16;

  u16 exchange_half(u16 sent);
  void take(u16 sent);
  void write(u32 address, u16 value);
  void measure();
  void look();

  Surroundings& chip_;
  Alarm frame_;
  std::array<u16, kRegisters> registers_{};

  // Of one transfer.
  std::vector<u16> answers_;
  std::size_t answered_ = 0;
  u32 address_ = 0, writes_left_ = 0;
  bool has_begun_ = false, is_fetched_ = false;
};

}  // namespace soc
