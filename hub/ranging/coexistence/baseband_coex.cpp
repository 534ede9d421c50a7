#include "hub/ranging/coexistence/baseband_coex.h"

#include <algorithm>
#include <utility>

#include "common/bytes.h"
#include "common/reader.h"
#include "hub/ranging/dump.h"
#include "hub/ranging/log.h"

namespace {
// For each session type: the value of CoexRequestPacket::pc, and the byte offsets of the antennas and channels in a
// ServiceRequest.
struct RequestLayout {
  u32 session_type;
  u8 pc;
  u8 antennas, second_antennas, channel, second_channel;
};
constexpr RequestLayout kRequestLayouts[] = {
    {kKeyBasedSession, 1, 57, 58, 59, 59},      {kPeerToPeerSession, 1, 57, 58, 65, 65},
    {kSharedSession, 1, 57, 58, 72, 72},        {kGeneralizedSession, 3, 58, 59, 60, 61},
    {kGeneralizedNDSession, 1, 58, 59, 60, 61}, {kFiraSession, 1, 63, 64, 65, 65},
};
}  // namespace

CoexRequestPacket make_mitigation_request(const ServiceRequest& request) {
  CoexRequestPacket packet;
  packet.is_on = 1;
  const auto layout = std::ranges::find(kRequestLayouts, request.session_type, &RequestLayout::session_type);
  if (layout == std::end(kRequestLayouts)) return packet;
  const auto uses = [&](u8 channel) {
    return request.byte(layout->channel) == channel || request.byte(layout->second_channel) == channel;
  };
  packet.pc = layout->pc;
  packet.antennas = request.byte(layout->antennas);
  packet.second_antennas = request.byte(layout->second_antennas);
  packet.channel5 = uses(0);
  packet.channel9 = uses(1);
  return packet;
}

namespace {
// Returns the number by which the log identifies the result of a request.
u32 log_code_for(IoStatus status) {
  switch (status) {
    case IoStatus::ok: return 0;
    case IoStatus::unsupported: return 1;
    case IoStatus::bad_argument: return 3;
    case IoStatus::not_found: return 4;
    case IoStatus::offline: return 5;
    default: return 2;
  }
}
}  // namespace

IoStatus BasebandCoexState::sendCoexRequest(u32 word) {
  if (!write_) {
    RHUNE_ERROR("#uwb-bb,snd, no baseband_service_");
    return IoStatus::not_found;
  }
  const CoexRequestPacket packet{word};
  RHUNE_LOG("#uwb-bb,req-pt1,pc:%d,mr:%d,RxSAnt:0x%x", +packet.pc, +packet.is_on, +packet.second_antennas);
  RHUNE_LOG("#uwb-bb,req-pt2,ch5:%d,ch9:%d,RxAnt:0x%x", +packet.channel5, +packet.channel9, +packet.antennas);
  dump_packet(bytes_of(packet));
  unsent_ = 0;
  const IoStatus status = write_(context_, bytes_of(packet));
  if (status == IoStatus::busy) unsent_ = word;
  if (status != IoStatus::ok)
    RHUNE_ERROR("#uwb-bb,snd,failed:%x,kio:%x", log_code_for(status), static_cast<u32>(status));
  RHUNE_LOG("#uwb-bb,HMX_service_write_data returned %x.", static_cast<u32>(status));
  return status;
}

// Sends the newest packet again if the baseband service had no space for it. Earlier packets are obsolete.
void BasebandCoexState::retry_send() {
  if (!unsent_) return;
  if (current_)
    ignore(retry_request());
  else
    ignore(sendCoexRequest(unsent_));
}

u32 BasebandCoexState::requestMitigation(u16 job, u8 priority, CoexRequestPacket packet) {
  RHUNE_LOG("#uwb-bb,requesting mitigation. Job ticket id: %d.", job);
  const auto free = std::ranges::find(requests_, State::unallocated, &BasebandCoexRequest::state);
  if (free == requests_.end()) {
    RHUNE_ERROR("#uwb-bb,_storeMitigationRequest returning nullptr.");
    RHUNE_ERROR("#uwb-bb,too many stored mitigation requests.");
    RHUNE_ERROR("#uwb-bb,Ticket: %d. Failed to request BB coex mitigation.", job);
    return kNoTicket;
  }
  *free = {.state = State::inactive,
           .is_pending = false,
           .priority = priority,
           .packet = packet.word,
           .preempted = nullptr};
  if (!prepare_activation(*free))
    RHUNE_LOG("#uwb-bb, should not proceed requesting.");
  else if (!apply(*free))
    RHUNE_ERROR("#uwb-bb,Ticket: %d. Failed to request BB coex mitigation.", job);
  return static_cast<u32>(free - requests_.begin());
}

bool BasebandCoexState::prepare_activation(BasebandCoexRequest& request) {
  if (!current_) {
    RHUNE_LOG("#uwb-bb,should proceed. curr_req = nullptr. %p", static_cast<void*>(current_));
    return true;
  }
  if (request.priority > current_->priority) {
    RHUNE_LOG("#uwb-bb,higher priorty job preempting active mitigation");
    request.preempted = current_;
    return true;
  }
  const bool holds = current_->state == State::activation_requested || current_->state == State::active;
  const bool is_covered = holds && !current_->is_pending &&
                          CoexRequestPacket{request.packet}.uses_same_resources({current_->packet});
  RHUNE_LOG("#uwb-bb,should proceed? %s! curr_req = %p", is_covered ? "no" : "yes",
            static_cast<void*>(current_));
  return !is_covered;
}

// Sends a request to the baseband. Returns whether the baseband has received the request, or will receive it: if the
// baseband is off, the request is sent when it is on again.
bool BasebandCoexState::activate(BasebandCoexRequest& request, IoStatus& status) {
  current_ = &request;
  request.state = State::activation_requested;
  status = sendCoexRequest(request.packet);
  if (status == IoStatus::offline) queue_request(request);
  return status == IoStatus::ok || status == IoStatus::offline;
}
bool BasebandCoexState::apply(BasebandCoexRequest& request) {
  IoStatus status;
  if (!activate(request, status)) {
    RHUNE_ERROR("#uwb-bb,sent,UNEXPECTED TRANSPORT STATUS.");
    return false;
  }
  RHUNE_LOG("#uwb-bb,sent,transportStatus: %d, c_req_=%p", log_code_for(status),
            static_cast<void*>(current_));
  return true;
}
IoStatus BasebandCoexState::retry_request() {
  IoStatus status;
  if (!activate(*current_, status)) {
    RHUNE_ERROR("#uwb-bb,evt-snd,UNEXPECTED TRANSPORT STATUS.");
    return IoStatus::io_error;
  }
  RHUNE_LOG("#uwb-bb,evt-snd,transportStatus: %d, c_req_=%p", log_code_for(status),
            static_cast<void*>(current_));
  return IoStatus::ok;
}
void BasebandCoexState::queue_request(BasebandCoexRequest& request) {
  request.state = State::inactive;
  request.is_pending = true;
}

void BasebandCoexState::releaseMitigation(u16 job, u32 ticket) {
  RHUNE_LOG("#uwb-bb,release mitigation with coex ticket: %d.", ticket);
  if (!release(ticket))
    RHUNE_ERROR("Job tkt:%d,coex tkt: %d. Failed to release BB coex mitigation.", job, ticket);
}

// Releases a request. All other requests wait again, and the most important of them is applied.
bool BasebandCoexState::release(u32 ticket) {
  if (ticket >= requests_.size()) {
    RHUNE_ERROR("#uwb-bb,release ticket is invalid");
    return false;
  }
  BasebandCoexRequest& released = requests_[ticket];
  for (BasebandCoexRequest& request : requests_)
    if (request.preempted == &released) request.preempted = nullptr;
  const bool was_current = current_ == &released;
  const bool has_ended = !was_current || end(released);
  released.state = State::unallocated;
  if (!was_current) {
    RHUNE_LOG("#uwb-bb,release,req wasn't active. success.");
    return true;
  }
  current_ = nullptr;
  for (BasebandCoexRequest& request : requests_)
    if (request.state != State::unallocated) request.state = State::inactive;
  if (BasebandCoexRequest* const next = find_next_request()) {
    RHUNE_LOG("#uwb-bb,requesting mitigation for cached request");
    apply(*next);
  } else {
    RHUNE_LOG("#uwb-bb,no cached mitigation request to apply");
  }
  return has_ended;
}

// Notifies the baseband that the request has ended, even if the baseband has not answered the request yet. The answer
// may arrive during this call, so `current_` is only changed afterwards.
bool BasebandCoexState::end(BasebandCoexRequest& request) {
  switch (request.state) {
    case State::unallocated: RHUNE_LOG("#uwb-bb,release,req was Unallocated. failed."); return false;
    case State::deactivation_requested:
      RHUNE_LOG("#uwb-bb,release,req was DeactivationRequested. failed");
      return false;
    case State::inactive:
      // The unsent packet is obsolete. A release is sent instead of it, because the baseband may already have received
      // and applied an earlier packet with the request.
      if (unsent_) unsent_ = deactivation_packet_word(request);
      RHUNE_LOG("#uwb-bb,release,req was inactive. success.");
      return true;
    case State::activation_requested:
      RHUNE_LOG("#uwb-bb,release,req was ActivationRequested. success.");
      break;
    case State::active: break;
  }
  request.state = State::deactivation_requested;
  const IoStatus status = sendCoexRequest(deactivation_packet_word(request));
  if (status != IoStatus::ok)
    RHUNE_ERROR("#uwb-bb,release request to bb failed (status: %d)", log_code_for(status));
  return status == IoStatus::ok;
}

BasebandCoexState::BasebandCoexRequest* BasebandCoexState::find_next_request() {
  BasebandCoexRequest* next = nullptr;
  for (BasebandCoexRequest& request : requests_)
    if (request.state == State::inactive && (!next || request.priority >= next->priority)) next = &request;
  return next;
}

IoStatus BasebandCoexState::handleBasebandCoexPacket(Bytes data) {
  constexpr u8 kReportIsAnswerFlag = 'b', kEvent = 'c';
  struct Packet {
    u8 type, is_in_band, result, unused;
  };
  const auto packet = Reader(data).read<Packet>();
  if (data.size() != sizeof packet) {
    RHUNE_ERROR("#uwb-bb,rcv not data or bad size");
    return IoStatus::bad_argument;
  }
  RHUNE_LOG("#uwb-bb,handleBasebandCoexPacket (packet_type: 0x%02hhx)", packet.type);
  if (packet.type == kReportIsAnswerFlag) {
    RHUNE_LOG("#uwb-bb,rsp,mr:%x,bi:%x", packet.result, packet.is_in_band);
    dump_packet(data.subspan(1));
    return handle_response(packet.result);
  }
  if (packet.type != kEvent) return IoStatus::error;
  RHUNE_LOG("#uwb-bb,handleBasebandCoexEvent");
  RHUNE_LOG("#uwb-bb,evt,s:%x,bi:%x", packet.result, packet.is_in_band);
  dump_packet(data.subspan(1));
  return handle_event(packet.is_in_band, packet.result);
}

// Handles an answer of the baseband. The answer may belong to the previous request. This has no lasting effect, because
// the last answer always belongs to the current request.
IoStatus BasebandCoexState::handle_response(u8 result) {
  constexpr u8 kLastFailure = 4;
  if (!current_) {
    RHUNE_ERROR("#uwb-bb,recvd response but current_req_ = %p", static_cast<void*>(current_));
    return IoStatus::error;
  }
  if (result && result <= kLastFailure) {
    RHUNE_ERROR("#uwb-bb,mitigation not applied. %x", result);
    queue_request(*current_);
  }
  if (!result && current_->state == State::deactivation_requested) {
    RHUNE_LOG("#uwb-bb,success: mitigation inactive");
    std::exchange(current_, nullptr)->state = State::inactive;
    return IoStatus::ok;
  }
  if (result || (current_->state != State::activation_requested && !current_->is_pending))
    return IoStatus::ok;
  RHUNE_LOG("#uwb-bb,success: mitigation active");
  current_->state = State::active;
  current_->is_pending = false;
  if (current_->preempted) current_->preempted->state = State::inactive;
  return IoStatus::ok;
}

IoStatus BasebandCoexState::handle_event(bool is_in_band, u8 status) {
  constexpr u8 kAlreadyActive = 133;
  if (!current_) return IoStatus::ok;
  if (status == kAlreadyActive) {
    RHUNE_LOG("#uwb-bb,evt,mitigation already active");
    return IoStatus::ok;
  }
  if (!is_in_band) {
    RHUNE_LOG("#uwb-bb,evt,bb moved out of coex band");
    queue_request(*current_);
    return IoStatus::ok;
  }
  const bool wants_it = current_->is_pending || current_->state == State::activation_requested ||
                        current_->state == State::active;
  if (!wants_it) return IoStatus::ok;
  if (current_->state == State::active)
    RHUNE_LOG("#uwb-bb,evt,reapplying mitigation as bb forgot about the currently active mitigation");
  else
    RHUNE_LOG("#uwb-bb,evt,sending pending mitigation");
  return retry_request();
}
