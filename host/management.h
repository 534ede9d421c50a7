// The host's side of the management protocol on endpoint 0: greeting, endpoints, and the power states of host and
// coprocessor.
//
// By default, it responds like a host that starts the coprocessor: accepts the version, starts the endpoints and
// switches both processors on. Tests can also send any message at any time, even one that makes no sense.
#pragma once
#include <functional>
#include <set>

#include "host/mailbox.h"
#include "kernel/protocol/management_word.h"

namespace host {

class ManagementProtocol {
 public:
  explicit ManagementProtocol(Endpoint& endpoint);

  // How the host responds to the greeting. Change these before the coprocessor starts.
  bool accepts_version = true, answers_maps = true, switches_on = true;
  u32 options = kHostOptionDebugBit;
  std::function<bool(u32 endpoint)> starts;  // whether to start an endpoint; if empty, all are started
  std::function<void()> on_up;               // called when host and coprocessor are on, also after each sleep

  void send_supported_versions(u32 lowest = kManagementVersion, u32 highest = kManagementVersion);
  void send_endpoint_map(u32 map, u32 index,
                         bool last);  // starts each endpoint 32 * index + n whose bit n is set
  void start(u32 endpoint) { run(endpoint, kStartEndpointAction); }
  void stop(u32 endpoint) { run(endpoint, kStopEndpointAction); }
  void request_power(u32 state);  // requests a power state of the coprocessor
  // Announces the host's own power state. Only announce changes: the coprocessor aborts if it receives the same state
  // twice in a row.
  void set_host_power_state(u32 state);
  void hold_power();  // prevents the coprocessor from idling
  void release_power();
  void echo(u32 value);

  void reset();  // resets this object for a coprocessor that starts again
  u32 announced_host_power_state() const { return announced_host_power_; }  // possibly not yet acknowledged

  // The coprocessor's latest reports.
  const std::set<u32>& endpoints() const { return endpoints_; }
  u32 power() const { return power_; }                        // its last power state, or KSQ_POWER_OFF
  u32 host_power_state() const { return host_power_state_; }  // the last host state that it acknowledged
  std::optional<u32> last_echo() const { return echoed_; }
  bool is_up() const { return power_ == KSQ_POWER_ON && host_power_state_ == KSQ_POWER_ON; }

 private:
  void send(const ManagementWord& word) { endpoint_.send(word.word); }
  void send(u32 type, u32 value);
  void run(u32 endpoint, u32 command);
  void receive(const ManagementWord& word);
  void handle_hello();
  void handle_endpoint_map(const ManagementWord& offered_map);
  void handle_power_state(u32 state);

  Endpoint& endpoint_;
  std::set<u32> endpoints_;
  u32 power_ = KSQ_POWER_OFF;
  u32 host_power_state_ = KSQ_POWER_OFF, announced_host_power_ = KSQ_POWER_OFF;
  std::optional<u32> echoed_;
};

}  // namespace host
