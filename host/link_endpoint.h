// The PC's end of an endpoint with rings in shared memory. It plays the host of the display or of the always-on
// processor, or another coprocessor in a test. It handles the link protocol; the content of the records is up to the
// caller.
//
//   host::LinkEndpoint misc(session, 32, {LinkHandshake::wait_for_ready, LinkActivation::controlled_by_client});
//   misc.on_record = [&](const RingRecord& record) { ... };
//   misc.send(parts, interface);
#pragma once
#include <functional>
#include <string>

#include "common/link/conversation.h"
#include "common/link/doorbell.h"
#include "common/link/packet.h"
#include "host/session.h"

namespace host {

class LinkEndpoint : public LinkConversation {
 public:
  // `own` is the memory that the owner of the link provides for its rings; only pass it if this side is the owner. The
  // rings may use only a part of the memory.
  LinkEndpoint(Session& session, u32 number, const LinkConfig& config, const RingFormat& format = {},
               const LinkMemory& own = {});
  // Plays another coprocessor instead of the host. `mailbox` is this coprocessor's end of its link to the image.
  LinkEndpoint(Session& session, Mailbox& mailbox, u32 number, const LinkConfig& config,
               const RingFormat& format = {}, const LinkMemory& own = {});

  RingStatus send(std::span<const PayloadPart> parts, u32 interface, u32 flags = 0);
  void enable_reading(bool on);  // if off, records stay in the ring
  void read_stored_records();    // reads the records that the other side kept while this one slept

  std::function<void(const RingRecord& record)> on_record;
  std::function<void(LinkActivity activity)> on_change;
  // For transcripts: return the name of an interface and the meaning of a packet's type.
  std::function<std::string(u32 interface)> interface_name;
  std::function<std::string(const Packet& packet)> packet_type_name;
  const u32 number;

 private:
  struct Ring : iop_ringbuffer {
    LinkEndpoint* endpoint;
  };
  static const iop_ringbuffer_callbacks kRingBufferCallbacks;

  void handle_word(LinkWord word);
  void ring_doorbell(const RingWrite& write);
  void report_packet(bool from_host, u32 interface, std::span<const std::byte> message) const;

  void send_word(LinkWord word) override { mailbox_[number].send(word.word); }
  LinkMemory owner_ring_memory(u64) override { return own_; }
  LinkMemory client_memory(u64 size) override;
  std::span<std::byte> map(u64 address, u64 size) override { return session_.memory.at(address, size).bytes; }
  void release_ring_memory() override;
  void set_up_ring(LinkCommand command, std::span<std::byte> memory, bool initialize) override;
  void read_ring() override { read(receive_); }
  void read(Ring& ring);
  void on_activity_changed(LinkActivity activity) override;

  Session& session_;
  Mailbox& mailbox_;
  const RingFormat format_;
  const LinkMemory own_;
  Buffer provided_;
  Ring receive_{{}, this}, stored_{{}, this}, transmit_{{}, this};
  RingBufferDoorbell bell_;
  bool is_reading_ = true;
};

std::string describe_link_word(bool from_host, u64 word);

}  // namespace host
