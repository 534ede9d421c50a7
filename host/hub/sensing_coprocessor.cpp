#include "host/hub/sensing_coprocessor.h"

#include <algorithm>

namespace host {

SensingCoprocessor::Peer::Peer(Session& session, Mailbox& mailbox, u32 endpoint, const char* name, u32 id)
    : link(session, mailbox, endpoint, LinkConfig{LinkHandshake::send_go_message, LinkActivation::always_on}),
      service(session, link, id, name, id) {
  link.on_record = [this](const RingRecord& record) {
    PacketReader packets(record.payload);
    while (const auto packet = packets.next()) service.receive(*packet);
  };
}

SensingCoprocessor::SensingCoprocessor(HubMachine& machine)
    : session_(machine.session),
      mailbox_(machine.chip.core, machine.chip.link(1).peer),
      motion_(session_, mailbox_, 32, "cvl_motion", 0x481),
      comm_(session_, mailbox_, 33, "cvl_comm", 0x483),
      detent_(session_, mailbox_, 34, "cvl_detent", 0x482) {}

void SensingCoprocessor::start() {
  const std::array peers{&motion_, &comm_, &detent_};
  for (Peer* const peer : peers) {
    peer->link.begin();
    peer->link.set_client_ready();
  }
  const auto is_up = [&] {
    return std::ranges::all_of(peers,
                               [](Peer* peer) { return peer->link.state() == LinkConversation::started; });
  };
  if (!session_.run_until(is_up))
    throw std::runtime_error(
        "the always-on image does not open all links to the sensing coprocessor within a second");
}

}  // namespace host
