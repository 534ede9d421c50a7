#include "sense/platform/links/mbox_tl.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "kernel/crash.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/platform/timebase.h"

u8 mbox_tl_is_strict;
mbox_tl_stats _mbox_tl_log[3] = {
    {.interface = kMotionInterface}, {.interface = kCommInterface}, {.interface = kDetentInterface}};

namespace {
constexpr u32 kMaxMessageSize = 2048, kUnknownEndpointNumber = 39;

struct InterfaceState {
  u32 id, endpoint;
  mbox_tl_client client = {};
  u16 next_message = 0, next_answer = 0, next_data = 0;  // expected sequence numbers from the other side
  u16 messages = 0, commands = 0;                        // number of messages and commands sent
  mbox_tl_stats& log;
};
InterfaceState interfaces[] = {{.id = kMotionInterface, .endpoint = 32, .log = _mbox_tl_log[0]},
                               {.id = kCommInterface, .endpoint = 33, .log = _mbox_tl_log[1]},
                               {.id = kDetentInterface, .endpoint = 34, .log = _mbox_tl_log[2]}};

struct {
  SaturatingCounter unused, failed_commands, undelivered, gaps, answer_gaps, data_gaps, other_errors,
      failed_answers;
} totals;

InterfaceState* mbox_tl_iface_find(u32 id) {
  const auto found = std::ranges::find(interfaces, id, &InterfaceState::id);
  return found == std::end(interfaces) ? nullptr : found;
}

void check_sequence(u16& next, u16 sequence, SaturatingCounter& gaps, SaturatingCounter& all_gaps) {
  if (sequence != next) {
    ++gaps;
    ++all_gaps;
  }
  next = static_cast<u16>(sequence + 1);
}

void count_dropped_message(SaturatingCounter& reason) {
  ++reason;
  ++totals.other_errors;
}

void deliver(InterfaceState& interface, const Packet& packet) {
  mbox_tl_stats& log = interface.log;
  switch (packet.category) {
    case PacketCategory::report:
      check_sequence(interface.next_data, packet.sequence, log.data_gaps, totals.data_gaps);
      break;
    case PacketCategory::response:
      check_sequence(interface.next_answer, packet.sequence, log.answer_gaps, totals.answer_gaps);
      break;
    default: count_dropped_message(log.wrong_classes); return;
  }
  if (interface.client.receive) {
    ++log.delivered;
    interface.client.receive(packet);
    return;
  }
  ++log.undelivered;
  ++totals.undelivered;
}

// Copies the record first, since the other side can change it.
void mbox_tl_drdy_handler(u32 id, std::span<const std::byte> record) {
  static std::byte copy[kMaxMessageSize + 40];
  InterfaceState* const interface = mbox_tl_iface_find(id);
  if (!interface) KSQ_abort("[mbox tl] drdy iface err [i=%#x]", id);
  ++interface->log.received;
  if (record.size() < sizeof(TransportHeader) || record.size() > sizeof copy)
    KSQ_abort("[mbox tl] drdy sz err [i=%#x; sz=%u]", id, static_cast<u32>(record.size()));
  std::memcpy(copy, record.data(), record.size());
  const auto message = std::span(copy).first(record.size());

  PacketReader packets(message);
  if (packets.transport_version() != TransportHeader::kVersion) {
    count_dropped_message(interface->log.wrong_versions);
    return;
  }
  TransportHeader header;
  std::memcpy(&header, copy, sizeof header);
  check_sequence(interface->next_message, header.sequence, interface->log.gaps, totals.gaps);
  PacketHeaderBase first;
  std::memcpy(&first, copy + sizeof header, sizeof first);
  if (!packets.has_headers() || first.size > packets.remaining() - sizeof(HubPacketHeader)) {
    count_dropped_message(interface->log.short_ones);
    return;
  }
  if (first.version != PacketVersion::hub) {
    count_dropped_message(interface->log.wrong_kinds);
    return;
  }
  deliver(*interface, *packets.next());
}

MboxSendResult mbox_tl_tx(InterfaceState& interface, PayloadPart headers, PayloadPart payload) {
  const MboxSendResult answer = mbox_ll_send(interface.id, std::array{headers, payload});
  if (answer == kMboxSent)
    ++interface.messages;
  else if (mbox_tl_is_strict)
    KSQ_abort("[mbox tl] mbox_ll_send [r:%x]", answer);
  return answer;
}

template <void (*mbox_tl_client::*event)()>
void notify_clients(u32 endpoint) {
  for (const InterfaceState& interface : interfaces)
    if (interface.endpoint == endpoint && interface.client.*event) (interface.client.*event)();
}

bool mbox_tl_init() {
  static constexpr u32 kEndpoints[] = {32, 33, 34};
  comm_counters_set_region(kLinkCounters, mbox_ll_link_errors);
  comm_counters_set_region(kTransportCounters, totals);
  return mbox_ll_init(
      {.thread_name = "mbox_incoming_hid",
       .priority = 20,
       .stack_size = 2048,
       .endpoints = kEndpoints,
       .endpoint_of = mbox_tl_iface_endpoint,
       .receive = mbox_tl_drdy_handler,
       .on_closed = notify_clients<&mbox_tl_client::on_closed>,
       .on_opened = notify_clients<&mbox_tl_client::on_opened>,
       .repeats_settings = [](u32 id) { return mbox_tl_iface_find(id)->client.on_opened != nullptr; }});
}
}  // namespace

REGISTER_START(always_on_link, mbox_tl_init);

u32 mbox_tl_iface_endpoint(u32 interface) {
  const InterfaceState* const found = mbox_tl_iface_find(interface);
  return found ? found->endpoint : kUnknownEndpointNumber;
}

u32 mbox_tl_iface_attach(u32 id, const mbox_tl_client& client) {
  InterfaceState* const interface = mbox_tl_iface_find(id);
  if (!interface || client.largest > kMaxMessageSize || !client.receive) return 2;
  interface->client = client;
  return 0;
}

u32 mbox_tl_send_hst_cmd(u32 id, u16 command, std::span<const std::byte> payload) {
  InterfaceState* const interface = mbox_tl_iface_find(id);
  if (!interface || payload.empty()) return 2;
  const PacketHeaders headers({.category = PacketCategory::command,
                               .type = command,
                               .sequence = interface->commands,
                               .time = microseconds_now(),
                               .response_size = 4},
                              payload.size(), interface->messages, 0, PacketVersion::hub);
  if (const MboxSendResult answer = mbox_tl_tx(*interface, headers.bytes(), payload)) {
    ++interface->log.failed_commands;
    ++totals.failed_commands;
    return answer;
  }
  ++interface->commands;
  ++interface->log.commands;
  return 0;
}

void mbox_tl_stats_reset() {
  for (mbox_tl_stats& log : _mbox_tl_log) log = {.interface = log.interface};
}
