// The host's part of the conversation on endpoint 0: greeting, endpoints and the power states of both sides.
//
// It greets by itself as a host does after a start: accepts the version, starts the endpoints and switches on. Every
// step can also be sent alone, sensible or not.
#pragma once
#include <functional>
#include <set>

#include "host/mailbox.h"
#include "kernel/protocol/management_word.h"

namespace host {

class Management {
 public:
  explicit Management(Endpoint& endpoint);

  // How it greets. These may change until the coprocessor starts.
  bool accepts_version = true, answers_maps = true, switches_on = true;
  u32 options = kHostOptionDebug;
  std::function<bool(u32 endpoint)> starts;  // all if empty
  std::function<void()> on_up;               // both sides are on, again after every sleep

  void accept_version(u32 lowest = kManagementVersion, u32 highest = kManagementVersion);
  void send_map(u32 map, u32 index, bool last);  // starts endpoints 32 * index + bit
  void start(u32 endpoint) { run(endpoint, kStartEndpoint); }
  void stop(u32 endpoint) { run(endpoint, kStopEndpoint); }
  void request_power(u32 state);   // of the coprocessor
  void set_host_power(u32 state);  // the same state twice stops the coprocessor
  void hold_power();               // keeps the coprocessor out of idle
  void release_power();
  void echo(u32 value);

  void forget();  // the coprocessor is started afresh and knows nothing of the host

  // What the coprocessor has said.
  const std::set<u32>& endpoints() const { return endpoints_; }
  u32 power() const { return power_; }            // the last state it reported, or KSQ_POWER_OFF
  u32 host_power() const { return host_power_; }  // the last one it acknowledged
  std::optional<u32> echoed() const { return echoed_; }
  bool is_up() const { return power_ == KSQ_POWER_ON && host_power_ == KSQ_POWER_ON; }

 private:
  void send(const ManagementWord& word) { endpoint_.send(word.word); }
  void send(u32 type, u32 value);
  void run(u32 endpoint, u32 command);
  void receive(const ManagementWord& word);
  void greet();
  void answer_map(const ManagementWord& offered);
  void note_power(u32 state);

  Endpoint& endpoint_;
  std::set<u32> endpoints_;
  u32 power_ = KSQ_POWER_OFF;
  u32 host_power_ = KSQ_POWER_OFF, announced_host_power_ = KSQ_POWER_OFF;
  std::optional<u32> echoed_;
};

}  // namespace host
