// The touch controller of the first kind of glass: it scans the glass by itself, keeps what it has to say until it is
// fetched, and calls for that. Its frames have what an untouched glass measures in them.
#pragma once
#include <deque>
#include <functional>
#include <map>
#include <span>

#include "soc/alarm.h"
#include "soc/sense/touch_glass.h"
#include "soc/sequencer_link.h"

namespace soc {

class TouchController : public SequencerLink {
 public:
  using Bytes = std::vector<u8>;
  using Fingers = std::function<std::vector<Finger>(double seconds)>;
  static constexpr Time kPeriod = kSecond / 60;

  TouchController(Surroundings& chip, std::function<void(bool)> calls);

  void scan(Fingers fingers) { fingers_ = std::move(fingers); }  // from now on
  Bytes description() const;                                     // of the glass

  void begin() override { sent_.clear(); }
  Outcome execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) override;
  void end() override;

  TouchGlass glass{.rows = 8, .columns = 6};
  double warmth = 0;        // counts that every node has more
  bool is_silent = false;   // to requests
  std::map<u8, Bytes> set;  // by report, what it was told last

 private:
  void work();
  void announce();
  Bytes frame(double seconds, const std::vector<Finger>& fingers);
  Bytes answer(bool is_get, std::span<const u8> report, u8& status);
  void take(std::span<const u8> message);
  Bytes message_to_read();

  Surroundings& chip_;
  const std::function<void(bool)> calls_;
  Alarm alarm_;
  Fingers fingers_ = [](double) { return std::vector<Finger>{}; };
  std::vector<u32> sent_;      // in this transfer
  Bytes to_read_;              // in it
  std::deque<Bytes> waiting_;  // payloads
  Bytes reply_;
  u8 number_ = 0;  // of the next frame
};

}  // namespace soc
