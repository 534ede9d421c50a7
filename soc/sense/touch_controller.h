// Model of the touch controller. It scans the glass periodically, stores frames and reports until they are read, and
// signals when there are some. The two kinds of glass have controllers with different frames and protocols.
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
  using SignalCallback = std::function<void(bool)>;
  static constexpr Time kScanPeriod = kSecond / 60, kSleepDelay = 3 * kSecond;

  // Sets the fingers on the glass for all following scans.
  void scan(Fingers fingers) { fingers_ = std::move(fingers); }
  // Lets the controller send `payload`, for example an event, after the frames that already wait.
  void queue_payload(Bytes payload) { waiting_.push_back(std::move(payload)); }
  void reset(Time duration);              // resets the controller; it announces itself after that time
  virtual Bytes description() const = 0;  // returns the description of the glass that the firmware reads

  void begin() override { sent_.clear(); }
  Result execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) override;
  void end() override;

  TouchGlass glass;
  double warmth = 0;       // counts that are added to each node, if the controller reports absolute values
  bool is_silent = false;  // answers no requests
  Time delay = 0;          // by which the next transfer takes longer than usual
  bool requests_touch_state = false;  // whether each frame asks if the firmware has detected touches in it
  bool cuts_packets = false;          // on the raw glass: ends each block with a part of a packet
  std::map<u8, Bytes> set;            // latest data written to each report
  Bytes written;                      // numbers of all written reports, in this order
  u32 acknowledged = 0;               // number of reports that the firmware has confirmed

 protected:
  // The first `header_words` words of a transfer describe it.
  TouchController(ChipInterface& chip, SignalCallback on_signal, u32 rows, u32 header_words);

  // Returns whether the controller stops sending frames after some time without touches and requests. A controller that
  // reports absolute values must return false, because the firmware tracks the values of the untouched glass.
  virtual bool may_sleep() const = 0;
  // Returns the frame or report about the latest scan. It is empty if there is nothing to report.
  virtual Bytes frame(double seconds, const std::vector<Finger>& fingers) = 0;
  virtual void clear_state() {}                                   // called by reset()
  virtual Bytes answer_transfer(std::span<const u8> header) = 0;  // all data that this transfer returns
  virtual void receive_transfer(std::span<const u8> transfer) = 0;
  // Returns the content of a report, or nothing if it is unknown.
  virtual std::optional<Bytes> answer(u8 report) = 0;

  // Answers a request to read (`is_get`) or write a report. `report` begins with the report number.
  std::optional<Bytes> answer(bool is_get, std::span<const u8> report);
  Bytes next();  // removes the next payload; empty if there is none
  // If more data waits, signals it after a pause, in which the firmware processes what it has just read.
  void schedule_signal();
  u8 next_sequence_number() { return number_++; }
  bool has_data() const { return !is_starting_ && !waiting_.empty(); }

 private:
  void scan_glass();
  void signal();
  void restart_sleep_timer() { sleep_time_ = chip_.now() + kSleepDelay; }

  ChipInterface& chip_;
  const SignalCallback on_signal_;
  const u32 header_words_;
  Alarm alarm_, signal_;
  Fingers fingers_ = [](double) { return std::vector<Finger>{}; };
  std::vector<u32> sent_;      // words that the firmware has sent in the current transfer
  Bytes outgoing_;             // bytes that the controller returns in the current transfer
  std::deque<Bytes> waiting_;  // payloads that wait to be read
  u8 number_ = 0;              // number of the next frame
  bool is_starting_ = false;
  Time sleep_time_ = 0;
};

// A controller whose frames include the values of the untouched glass
std::unique_ptr<TouchController> make_raw_touch_controller(ChipInterface& chip,
                                                           TouchController::SignalCallback on_signal);
// A controller whose frames contain only the effect of touches
std::unique_ptr<TouchController> make_clean_touch_controller(ChipInterface& chip,
                                                             TouchController::SignalCallback on_signal);
// A controller with the same protocol that finds the contacts itself
std::unique_ptr<TouchController> make_contact_touch_controller(ChipInterface& chip,
                                                               TouchController::SignalCallback on_signal);

}  // namespace soc
