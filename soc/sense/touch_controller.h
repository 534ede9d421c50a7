// The touch controller: it scans the glass by itself, keeps what it has to say until it is fetched, and calls for that. The
// two kinds of glass have controllers that measure and speak differently.
#pragma once
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>

#include "soc/alarm.h"
#include "soc/sense/touch_glass.h"
#include "soc/sequencer_link.h"

namespace soc {

class TouchController : public SequencerLink {
 public:
  using Bytes = std::vector<u8>;
  using Fingers = std::function<std::vector<Finger>(double seconds)>;
  using Call = std::function<void(bool)>;
  static constexpr Time kPeriod = kSecond / 60, kPatience = 3 * kSecond;

  void scan(Fingers fingers) { fingers_ = std::move(fingers); }         // from now on
  void tell(Bytes payload) { waiting_.push_back(std::move(payload)); }  // besides frames
  void restart(Time duration);            // it knows nothing any more, and announces itself after that time
  virtual Bytes description() const = 0;  // of the glass

  void begin() override { sent_.clear(); }
  Outcome execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) override;
  void end() override;

  TouchGlass glass;
  double warmth = 0;        // counts that every node has more, if the controller shows them
  bool is_silent = false;   // to requests
  bool asks = false;        // with each frame whether something touches the glass
  std::map<u8, Bytes> set;  // by report, what it was told last
  u32 acknowledged = 0;     // reports that the firmware has confirmed

 protected:
  // `header_words` of a transfer tell what it is.
  TouchController(Surroundings& chip, Call calls, u32 rows, u32 header_words);

  // Once nothing has touched the glass and nobody has asked for a while, until somebody does. Who shows what an untouched
  // glass measures must not: the firmware follows that.
  virtual bool may_rest() const = 0;
  virtual Bytes frame(double seconds, const std::vector<Finger>& fingers) = 0;
  virtual Bytes outgoing(std::span<const u8> header) = 0;  // all that comes back in this transfer
  virtual void take(std::span<const u8> transfer) = 0;
  // A report's content; nothing if it is not known.
  virtual std::optional<Bytes> answer(u8 report) = 0;

  // To a request, with the report's number.
  std::optional<Bytes> answer(bool is_get, std::span<const u8> report);
  Bytes next();  // that waits; empty: nothing does
  u8 next_number() { return number_++; }
  bool has_data() const { return !is_starting_ && !waiting_.empty(); }

 private:
  void work();
  void stay_awake() { rests_from_ = chip_.now() + kPatience; }

  Surroundings& chip_;
  const Call calls_;
  const u32 header_words_;
  Alarm alarm_;
  Fingers fingers_ = [](double) { return std::vector<Finger>{}; };
  std::vector<u32> sent_;      // in this transfer
  Bytes outgoing_;             // in it
  std::deque<Bytes> waiting_;  // payloads
  u8 number_ = 0;              // of the next frame
  bool is_starting_ = false;
  Time rests_from_ = 0;
};

// Whose frames have what an untouched glass measures in them.
std::unique_ptr<TouchController> raw_touch_controller(Surroundings& chip, TouchController::Call calls);
// Whose frames show only what touches.
std::unique_ptr<TouchController> clean_touch_controller(Surroundings& chip, TouchController::Call calls);

}  // namespace soc
