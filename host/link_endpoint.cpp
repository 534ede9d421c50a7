#include "host/link_endpoint.h"

#include <utility>

#include "host/text.h"

namespace host {

LinkEndpoint::LinkEndpoint(Session& session, u32 number, const LinkConfig& config, const RingFormat& format,
                           const LinkMemory& own)
    : LinkEndpoint(session, session.mailbox, number, config, format, own) {
  session.protocols[number] = {"endpoint " + std::to_string(number), describe_link_word, true};
}

LinkEndpoint::LinkEndpoint(Session& session, Mailbox& mailbox, u32 number, const LinkConfig& config,
                           const RingFormat& format, const LinkMemory& own)
    : LinkConversation(config),
      number(number),
      session_(session),
      mailbox_(mailbox),
      format_(format),
      own_(own) {
  mailbox[number].on_message([this](u64 word) { handle_word({word}); });
  if (config.handshake == LinkHandshake::wait_for_ready ||
      config.handshake == LinkHandshake::wait_for_go_message)
    begin();
}

void LinkEndpoint::handle_word(LinkWord word) {
  if (word.command == kLinkNotifyClient || word.command == kLinkNotifyOwner) {
    // While the link starts, the stored records are older than those in the ring.
    if (word.value == kLinkRingNearlyFull || state() == waiting_for_start_confirmation) read_stored_records();
    return read_ring();
  }
  if (!receive(word))
    throw std::runtime_error(print("endpoint %u sends a word that its link does not allow in this state: %s",
                                   number, describe_link_word(false, word.word).c_str()));
  if (word.command == kLinkStarted) read_stored_records();
}

RingStatus LinkEndpoint::send(std::span<const PayloadPart> parts, u32 interface, u32 flags) {
  const RingStatus answer = iop_ringbuffer_write(&transmit_, parts, interface, flags, format_.tag);
  if (answer == RingStatus::written && session_.on_statement) {
    std::vector<std::byte> message;
    for (const PayloadPart part : parts) message.insert(message.end(), part.begin(), part.end());
    report_packet(true, interface, message);
  }
  return answer;
}

void LinkEndpoint::report_packet(bool from_host, u32 interface, std::span<const std::byte> message) const {
  const std::string place = interface_name ? interface_name(interface) : print("%u/%#x", number, interface);
  const auto report = [&](const std::string& text) {
    session_.on_statement({session_.chip.core.now(), from_host, place, text});
  };
  PacketReader packets(message);
  while (const auto packet = packets.next())
    report(describe(*packet, packet_type_name ? packet_type_name(*packet) : ""));
  if (packets.remaining()) report("no packet:" + hex_bytes(message));
}

void LinkEndpoint::enable_reading(bool on) {
  is_reading_ = on;
  read_ring();
}

void LinkEndpoint::read_stored_records() { read(stored_); }

void LinkEndpoint::read(Ring& ring) {
  for (RingRecord record; is_reading_ && iop_ringbuffer_read(&ring, &record); iop_ringbuffer_release(&ring)) {
    if (session_.on_statement) report_packet(false, record.interface, record.payload);
    if (on_record) on_record(record);
  }
}

const iop_ringbuffer_callbacks LinkEndpoint::kRingBufferCallbacks = {
    .invalidate = [](void*, u32, u32) {},
    .clean = [](void*, u32, u32) {},
    .notify = [](void* ring,
                 const RingWrite& write) { static_cast<Ring*>(ring)->endpoint->ring_doorbell(write); },
    .abort =
        [](void*, const char*, u32 line) {
          throw std::runtime_error(print("the indices of a ring are invalid: check in line %u", line));
        },
};

void LinkEndpoint::ring_doorbell(const RingWrite& write) {
  const LinkCommand word = config.owns_ring_memory() ? kLinkNotifyClient : kLinkNotifyOwner;
  const auto [new_records, nearly_full] = bell_.on_record_written(write);
  if (new_records) send_word(link_word(word, kLinkNewRecords));
  if (nearly_full) send_word(link_word(word, kLinkRingNearlyFull));
}

LinkMemory LinkEndpoint::client_memory(u64 size) {
  provided_ = session_.memory.allocate(size);
  return {provided_.address, provided_.bytes.first(size)};
}

void LinkEndpoint::release_ring_memory() {
  receive_ = stored_ = transmit_ = {{}, this};
  if (provided_.address) session_.memory.release(std::exchange(provided_, {}));
}

void LinkEndpoint::set_up_ring(LinkCommand command, std::span<std::byte> memory, bool initialize) {
  const bool is_kept = command == kLinkHistoryRing;
  const bool transmits = !is_kept && (command == kLinkRingFromOwner) == config.owns_ring_memory();
  Ring& shared = transmits ? transmit_ : receive_;
  Ring& ring = is_kept ? stored_ : shared;
  iop_ringbuffer_init(&ring, &ring, memory.data(), static_cast<u32>(memory.size()), &kRingBufferCallbacks,
                      initialize, format_.layout, format_.geometry);
  if (transmits) bell_ = RingBufferDoorbell(ring.data_size / 2);
}

void LinkEndpoint::on_activity_changed(LinkActivity activity) {
  if (on_change) on_change(activity);
}

std::string describe_link_word(bool, u64 message) {
  const LinkWord word{message};
  const auto ring = [&](const char* what) {
    return print("its owner %s a ring of %lu bytes at %#lx", what,
                 word.ring_size * LinkWord::kBytesPerSizeUnit,
                 word.ring_offset * LinkWord::kBytesPerSizeUnit);
  };
  switch (word.command) {
    case kLinkReady: return "ready";
    case kLinkGo: return "go";
    case kLinkRequestMemory:
      return print("wants %lu bytes of shared memory", word.ring_size * LinkWord::kBytesPerSizeUnit);
    case kLinkMemorySize:
      return print("%lu bytes of shared memory", word.value * LinkWord::kBytesPerSizeUnit);
    case kLinkClientMemoryAddress:
    case kLinkMemoryAddress: return print("shared memory at %#lx", +word.value);
    case kLinkRingToOwner: return ring("reads");
    case kLinkRingFromOwner: return ring("writes");
    case kLinkHistoryRing: return ring("keeps records in");
    case kLinkSetupComplete: return "the rings are set up";
    case kLinkClientReady: return "ready to use them";
    case kLinkNotifyClient:
    case kLinkNotifyOwner: return word.value == kLinkRingNearlyFull ? "the ring fills up" : "has written";
    case kLinkStart: return "you may write";
    case kLinkStarted: return "starts to write";
    case kLinkStop: return "stop writing";
    case kLinkStopped: return "has stopped writing";
    case kLinkQuiesce: return "be quiet";
    case kLinkQuiesced: return "is quiet";
    case kLinkShutDown: return "shut down";
    case kLinkShutDownDone: return "is shut down";
    case kLinkRingFull: return "the ring is full";
    case kLinkSpaceAvailable: return "there is room";
    default: return print("%#lx", message);
  }
}

}  // namespace host
