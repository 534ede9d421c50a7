// An optical front end: a chip that sends light into the skin and measures what comes back. It is told what to do by
// lists of commands, measures by itself, and calls for each frame to be fetched. Derived classes tell the chips apart.
#pragma once
#include <deque>
#include <map>
#include <span>
#include <vector>

#include "soc/alarm.h"
#include "soc/sense/skin.h"
#include "soc/spi_chip.h"

namespace soc {

std::vector<u16> words_of(std::span<const std::byte> bytes);  // as they go over the bus

class FrontEndChip : public SpiChip {
 public:
  FrontEndChip(Surroundings& chip, Skin& skin);

  std::function<void(bool level)> frame_is_ready = [](bool) {};
  void set_power(bool on);  // or let it out of its reset

  u16 faults = 0;            // bits of the status that come with the next frame
  u32 wrong_answers = 0;     // so many of the next ones
  u32 empty_frames = 0;      // so many of the next ones have samples that were not measured
  u32 misplaced_frames = 0;  // so many of the next ones have a sample that names another slot
  bool is_silent = false;    // it calls for nothing any more

  u16 get(u32 page, u32 address) const;

  void select() override;
  u32 exchange(u32 word, u32 bits) override;
  void deselect() override;

 protected:
  using Registers = std::map<u32, u16>;  // by page and address

  virtual u32 sample_port() const { return 0xF0; }
  virtual u32 status_register() const { return 0x00; }
  virtual Registers first_registers() = 0;  // and forgets what it did
  virtual void write(u16& stored, u32 place, u16 value) = 0;
  virtual bool is_setting(u32 place) const = 0;  // a change of it takes effect with the next frame
  virtual bool is_told_to_run() const = 0;
  virtual Time period() const = 0;
  virtual void has_measured() {}
  virtual std::vector<u16> measure(bool is_configured) = 0;  // the first time since it was told something new
  virtual std::vector<u16> port(u32 number) const;           // those without measurements
  virtual bool hears_while_answering() const { return true; }  // commands

  // A photodiode's counts, as shares of its range at the least gain: without our light and with it.
  struct Light {
    double dark, lit;
  };
  Light light(double sent);
  void call_after(Time delay) { start_.set(delay); }  // to be asked how far it is
  Registers registers_;
  std::map<u32, std::vector<u16>> ports_;  // what was written to them

 private:
  u16 exchange_half(u16 sent);
  u16 answer();
  void take(u16 sent);
  void obey(u16 command);
  void apply();

  Surroundings& chip_;
  Skin& skin_;
  Alarm start_, frame_;
  bool has_power_ = false, runs_ = false, configured_ = false;

  // The list that it is being told.
  u32 page_ = 0, address_ = 0;
  u32 writes_left_ = 0;
  std::deque<u16> answers_;
  u32 since_end_ = 0;  // words, with the end itself
  u16 sum_sent_ = 0, sum_answered_ = 0;
  u32 port_left_ = 0;  // words for the port
  bool was_fetched_ = false, is_told_ = false;
};

}  // namespace soc
