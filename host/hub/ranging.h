// The host's daemon that measures distances to other devices:
//
//   host::Ranging ranging(machine);
//   ranging.request(7);
//   ranging.start(7, 5000);
//   machine.session.run_until([&] { return !ranging.ranges.empty(); });
#pragma once
#include "host/hub/ranging_firmware.h"
#include "hub/ranging/protocol.h"

namespace host {

class Ranging {
 public:
  explicit Ranging(HubMachine& machine);
  // Loads the radio's firmware and enables the radio. Must be called again after the radio has restarted.
  void open();

  // The kinds of sessions. The host identifies a session by a ticket, a number of its choice.
  struct SessionKind {
    u8 kind;
    u32 session_type, range_enable;
  };
  static constexpr SessionKind kFiraSessionKind{ServiceRequest::fira, kFiraSession, kEnableFiraRanging},
      kPeerToPeerSessionKind{ServiceRequest::peer_to_peer, kPeerToPeerSession, kEnablePeerToPeerRanging},
      kKeyBasedSessionKind{ServiceRequest::key_based, kKeyBasedSession, kEnableKeyBasedRanging},
      kGeneralizedSessionKind{0, kGeneralizedSession, kEnableGeneralizedRanging},
      kSharedKeySessionKind{ServiceRequest::shared, kSharedSession, kEnablePointToShareRanging};
  IoStatus request(u16 ticket, const SessionKind& kind = kFiraSessionKind, bool outlives_sleep = false);
  HubService& service() { return supervisor_; }
  static ServiceRequest initiator_request(u16 ticket, const SessionKind& kind);
  // Returns a request for sessions that the other device starts.
  static ServiceRequest responder_request(u16 ticket, const SessionKind& kind);
  IoStatus request(const ServiceRequest& request) { return send_command(kNewServiceRequest, request); }
  IoStatus start(u16 ticket, u64 microseconds);  // `microseconds`: delay from now
  IoStatus stop(u16 ticket);
  IoStatus cancel(u16 ticket);
  IoStatus reset();

  // Simulates that the Bluetooth controller has received or sent an advertisement.
  IoStatus simulate_advertisement(bool is_received, u64 address, u8 type);

  struct Distance {
    u16 ticket;
    u64 time;  // in microseconds
    double metres;
  };
  struct Event {
    u16 ticket;
    u8 event, reason;
    bool operator==(const Event&) const = default;
  };
  std::vector<Distance> ranges;
  std::vector<Event> events;
  std::vector<RhuneErrorRecord> errors;
  u32 resets = 0;  // number of completed resets
  std::vector<RhuneHostReport> others;

 private:
  void receive(const HubReport& report);
  template <typename Packet>
  IoStatus send_command(RhuneSupervisorCommand command, const Packet& packet) {
    return supervisor_.command(command, bytes_of(packet)).status;
  }

  HubMachine& machine_;
  RangingFirmware firmware_{machine_};
  HubService& supervisor_ = machine_.driver.service("rhune-supervisor");
};

}  // namespace host
