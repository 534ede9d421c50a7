// The always-on processor as the sensing coprocessor knows it: the owner of the memory that both share. It sets up a
// pair of rings for each endpoint that wants to go, and streams how the wrist moves.
#pragma once
#include <array>
#include <deque>

#include "common/link/packet.h"
#include "host/link_endpoint.h"
#include "soc/alarm.h"

namespace host {

class AlwaysOnProcessor {
 public:
  explicit AlwaysOnProcessor(Session& session);

  bool is_up() const;  // the rings of every endpoint may be used

  std::deque<LinkEndpoint> links;  // motion, power of shared blocks, detents

  // In g. At rest, gravity is all that there is.
  using Acceleration = std::array<double, 3>;
  std::function<Acceleration(double seconds)> acceleration = [](double) { return Acceleration{0, 0, 1}; };
  u32 sample_period() const { return period_; }  // microseconds; 0: nobody wants samples
  u32 refusal = 0;                               // the status of the next answers, on any link
  u32 lost_answers = 0;                          // so many of the next ones
  u32 lost_samples = 0;

  // The DMA controller that reaches the host's memory has its power from here.
  bool powers_dma = false;
  std::function<void(bool on)> on_dma_power = [](bool) {};
  std::vector<bool> power_requests;

  // The crown has turned so far that it should be felt.
  struct Detent {
    int steps;
    double duration;  // seconds
  };
  std::vector<Detent> detents;

 private:
  void obey(const RingRecord& record);
  void power(const RingRecord& record);
  void feel(const RingRecord& record);
  struct Sequences {
    u16 messages = 0, answers = 0, reports = 0;
  };
  void answer(u32 link, u16 type);
  void send(u32 link, PacketCategory category, u16 type, std::span<const std::byte> payload);
  void send_sample();
  void stream_every(u32 period);
  void forget(u32 link);
  void switch_dma(bool on);

  Session& session_;
  soc::Alarm next_sample_;
  u32 period_ = 0;
  Sequences sequences_[3];
};

}  // namespace host
