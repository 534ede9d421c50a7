// Model of the built-in OLED panel with its own controller. The controller accepts commands when the supplies and the
// clock are on and the reset was released. The model records all packets with their times, and all errors that a real
// panel would not tolerate.
//
//   panel.identity[0] = 2;   // another version of the panel
//   panel.is_silent = true;  // the panel receives commands, but does not answer
#pragma once
#include <array>
#include <string>
#include <vector>

#include "soc/chip_interface.h"

namespace soc {

class MipiPanel {
 public:
  enum Line : u8 { vdd, dvdd, vci, clock, reset };  // `reset` is on while the reset is asserted

  struct Packet {
    Time time;
    u8 type;
    std::vector<u8> bytes;
  };

  explicit MipiPanel(ChipInterface& chip) : chip_(chip) {}

  void set(Line line, bool on);
  void receive(u8 type, const std::vector<u8>& bytes);
  void receive_picture(bool is_whole);  // `is_whole`: the picture covers the whole panel
  // Returns the answer to a read of a register, or no bytes if the panel does not answer.
  std::vector<u8> answer(u8 address) const;

  bool is_powered() const { return lines_[vdd] && lines_[dvdd] && lines_[vci]; }
  bool is_awake() const { return state_ != State::asleep; }
  bool is_on() const { return state_ == State::on; }  // returns whether the panel shows the received picture
  // Returns the 10-bit level that the panel uses.
  u32 brightness() const { return is_controlled_ ? level_ : 0; }
  u32 supply_voltage() const { return supply_voltage_; }  // returns the supply voltage in steps of the panel
  bool is_supply_measurable() const {
    return is_supply_measurable_;
  }  // whether the supply voltage can be measured
  struct Window {
    u32 first_column, last_column, first_row, last_row;
    bool operator==(const Window&) const = default;
  } window{};

  // Content of the panel's registers that the firmware reads.
  std::vector<u8> identity = {1, 0x97, 0, 0, 0x21, 0x43, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  std::vector<u8> more_identity = {'P', 'A', 'N', 'E', 'L', '0', '0', '0', '0', '1'};
  std::vector<u8> voltages[2] = {{0x12, 0}, {0x34, 0}};
  std::vector<u8> glass_serial = std::vector<u8>(32, 'G');
  bool is_silent = false;
  // If true, the panel shows black until it receives a picture. Other panels show noise, so they must stay dark.
  bool starts_black = false;
  Time answer_delay = 5 * kMicrosecond;

  struct SupplyLineChange {
    Time time;
    Line line;
    bool on;
  };

  std::vector<SupplyLineChange> switches;
  std::vector<Packet> packets;  // all packets that the panel has received
  std::vector<std::string> protocol_errors;

 private:
  static constexpr u32 kDefaultVoltage = 120;

  struct Command {
    u8 code;
    std::span<const u8> parameters;
  };

  bool accepts_commands() const { return is_powered() && lines_[clock] && !lines_[reset]; }
  void reset_state();
  // Records an error if less than `delay` has passed since `event`.
  void check_delay(Time event, Time delay, const char* error);
  void check_picture();
  void execute(const Command& command);
  void write_register(const Command& command);

  ChipInterface& chip_;
  std::array<bool, 5> lines_ = {false, false, false, false, true};
  enum class State : u8 { asleep, awake, on } state_ = State::asleep;
  bool is_controlled_ = false, is_open_ = false;
  bool is_supply_measurable_ = false, has_picture_ = false;
  u32 level_ = 0, max_answer_size_ = 1, supply_voltage_ = kDefaultVoltage;
  // Times of the last events
  Time vdd_switched_ = 0, powered_ = 0, reset_ended_ = 0, woken_ = 0, sent_to_sleep_ = 0;
};

}  // namespace soc
