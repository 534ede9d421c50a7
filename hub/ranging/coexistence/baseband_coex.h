// Prevents interference between ranging and the cellular baseband: requests that the baseband avoids the antennas and
// channels of a job, and releases them when the job has ended. Only one request is active at a time; all others wait
// here.
#pragma once
#include <array>

#include "common/fields.h"
#include "common/io_status.h"
#include "hub/framework/services/command.h"
#include "hub/ranging/protocol.h"

union CoexRequestPacket {
  static constexpr u32 kType = 'a';

  u32 word = kType;
  Field32<8, 14> pc;
  Bit32<15> is_on;
  Field32<16, 19> second_antennas;
  Bit32<20> channel5;
  Bit32<21> channel9;
  Field32<24, 27> antennas;

  bool uses_same_resources(CoexRequestPacket other) const {
    return channel5 == other.channel5 && channel9 == other.channel9 && antennas == other.antennas;
  }
};
CoexRequestPacket make_mitigation_request(const ServiceRequest& request);

class BasebandCoexState {
 public:
  static constexpr u32 kNoTicket = ~u32{0};

  // Must only be called if there is a baseband. Without it, requests are stored but not sent.
  void init(IoStatus (*write)(void* context, Bytes packet), void* context) {
    write_ = write;
    context_ = context;
  }

  u32 requestMitigation(u16 job, u8 priority, CoexRequestPacket packet);
  void releaseMitigation(u16 job, u32 ticket);
  IoStatus handleBasebandCoexPacket(Bytes packet);
  void retry_send();  // must be called some time after `write` has returned IoStatus::busy

 private:
  enum class State : u8 { unallocated, deactivation_requested, inactive, activation_requested, active };
  struct BasebandCoexRequest {
    State state;
    bool is_pending;  // whether the request must be sent to the baseband again
    u8 priority;
    u32 packet;
    BasebandCoexRequest* preempted;
  };
  static u32 deactivation_packet_word(const BasebandCoexRequest& request) {
    CoexRequestPacket packet{request.packet};
    packet.is_on = 0;
    return packet.word;
  }

  bool prepare_activation(BasebandCoexRequest& request);
  bool activate(BasebandCoexRequest& request, IoStatus& status);
  bool apply(BasebandCoexRequest& request);
  IoStatus retry_request();
  bool release(u32 ticket);
  bool end(BasebandCoexRequest& request);
  IoStatus sendCoexRequest(u32 packet);
  void queue_request(BasebandCoexRequest& request);
  BasebandCoexRequest* find_next_request();
  IoStatus handle_response(u8 result);
  IoStatus handle_event(bool is_in_band, u8 status);

  IoStatus (*write_)(void* context, Bytes packet) = nullptr;
  void* context_ = nullptr;
  std::array<BasebandCoexRequest, 24> requests_{};
  BasebandCoexRequest* current_ = nullptr;
  u32 unsent_ = 0;  // content of the newest packet, if it could not be sent yet; otherwise 0
};
