// Plays the always-on processor for the sensing coprocessor. It owns the shared memory, sets up a pair of rings for
// each endpoint, and streams the wrist's acceleration and the wearer's activity.
#pragma once
#include <array>
#include <deque>

#include "common/link/packet.h"
#include "host/link_endpoint.h"
#include "hub/sensors/samples.h"
#include "soc/alarm.h"

namespace host {

class AlwaysOnProcessor {
 public:
  explicit AlwaysOnProcessor(Session& session);

  bool is_up() const;  // returns whether all endpoints are open
  // Restarts this processor, which clears its memory and then waits until the coprocessor opens the endpoints again.
  void restart();

  std::deque<LinkEndpoint> links;  // motion, power of shared blocks, and detents

  // Returns the wrist's acceleration in g. The default is a wrist at rest with the display up, where only gravity acts.
  using Acceleration = std::array<double, 3>;
  std::function<Acceleration(double seconds)> acceleration = [](double) { return Acceleration{0, 0, -1}; };
  u32 sample_period() const { return period_; }  // in microseconds; 0: samples are not requested

  // The wearer's activity, as this processor recognises it. The coprocessor receives it only while it requests it. The
  // codes are 3 for walking, 4 for running and 7 for exercising; hub/motion/feeds/sensing_link.cpp has the others.
  struct Activity {
    u8 code = 0;
    u32 steps = 0;  // total number
  };
  std::function<Activity(double seconds)> activity = [](double) { return Activity{}; };

  u32 refusal = 0;       // status of all following answers, on every link
  u32 lost_answers = 0;  // number of upcoming answers to omit
  u32 lost_samples = 0;

  // Whether the DMA controller that accesses host memory has power. The coprocessor requests that from this processor.
  bool powers_dma = false;
  std::function<void(bool on)> on_dma_power = [](bool) {};
  std::vector<bool> power_requests;

  // Requests for haptic feedback while the crown turns.
  struct Detent {
    int steps;
    double duration;  // in seconds
  };
  std::vector<Detent> detents;

 private:
  void handle_motion_command(const RingRecord& record);
  void handle_power_request(const RingRecord& record);
  void handle_detent_message(const RingRecord& record);
  u64 now_in_microseconds() const;  // the shared counter's time
  void answer(u32 link, u16 type, const Packet& command);
  void report_motion(u16 type, u64 time, std::span<const std::byte> payload);
  void send(u32 link, const Packet& packet);
  void measure_motion_sample();
  void send_wearer_activity();
  void set_sample_period(u32 period);
  void set_activity_reports_enabled(bool on);
  void clear_requests(u32 link);
  void set_dma_power(bool on);

  Session& session_;
  const Buffer memory_;  // contains the rings of all links
  soc::Alarm next_sample_, next_activity_;
  u32 period_ = 0, latency_ = 0;  // in microseconds
  struct TimedSample {
    u64 time;  // in microseconds
    HMX_motion_sample sample;
  };
  std::vector<TimedSample> unsent_samples_;
  u16 sample_count_ = 0;  // also counts lost samples
  u16 message_counts_[3] = {}, report_count_ = 0;
};

}  // namespace host
