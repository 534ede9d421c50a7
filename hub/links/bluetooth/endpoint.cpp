#include "hub/links/bluetooth/endpoint.h"

#include <algorithm>
#include <array>

#include "hub/framework/devices.h"
#include "hub/framework/endpoints/report_store.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "kernel/host/io_reporting.h"

constinit MailboxSharedControlBlockEndpoint HMX_bluetooth_link;
extern constinit HMXEndpoint* const bluetooth_endpoint = &HMX_bluetooth_link;

// Starts the link. Each side writes records into its own window of registers: this processor into
// `bluetooth_state_window`, which is the shorter one, and the Bluetooth controller into the longer one.
void MailboxSharedControlBlockEndpoint::start(RunLoop& run_loop) {
  set_block(reinterpret_cast<volatile u32*>(bluetooth_state_window.base),
            static_cast<u32>(bluetooth_state_window.size));
  words_.init<&MailboxSharedControlBlockEndpoint::handle_words>(this);
  run_loop.addEventSource(words_);
  words_.attach(find_handle());
  publish_state();
  enable_reports();
}

void MailboxSharedControlBlockEndpoint::publish_state() {
  using Endpoint = const MailboxSharedControlBlockEndpoint;
  constexpr struct {
    u64 id;
    const char* name;
    KSQ_ioreport_value read;
  } kValues[] = {
      {'PBTl', "Loopback State",
       [](void* link) -> u64 { return static_cast<Endpoint*>(link)->is_in_loopback_; }},
      {'PBTp', "Remote Power State",
       [](void* link) { return static_cast<u64>(static_cast<Endpoint*>(link)->state()); }},
      {'PBTf', "FSM State", [](void* link) -> u64 { return static_cast<Endpoint*>(link)->handshake_; }}};
  for (const auto& [id, name, read] : kValues) {
    const KSQ_state_report report{id, name, "pelmo-bluetooth", kIoReportSimple};
    ignore(_ksq_state_report_register(&report, read, this));
  }
}

void MailboxSharedControlBlockEndpoint::enable_link(bool on) {
  handshake_ = on ? awaiting_start : idle;
  awaits_acknowledgement_ = false;
  set_state(on ? EndpointState::running : EndpointState::stopped);
  // The stored reports contain sequence numbers, which are invalid after a restart.
  if (!on) report_store.remove_reports_of(*this, false);
}

void MailboxSharedControlBlockEndpoint::signalPeer(u8 sequence) {
  awaits_acknowledgement_ = true;
  send_word(kBluetoothRecordAvailable, sequence);
}

void MailboxSharedControlBlockEndpoint::handle_words() {
  for (BluetoothMailboxWord word; words_.receive(word.word);)
    if (is_running())
      dispatch_word(word);
    else
      HMX_os_log(kLogDebug, "dropped: msg=%016llx", static_cast<unsigned long long>(word.word));
}

void MailboxSharedControlBlockEndpoint::dispatch_word(BluetoothMailboxWord word) {
  switch (word.command) {
    case PELMO_BEV_START:
    case PELMO_BEV_TRANSPORT_READY: return handle_handshake(word);
    case kBluetoothRecordAvailable: return read_record();
    case kBluetoothAcknowledge: {
      const LockGuard in_order(lock);
      awaits_acknowledgement_ = false;
      return send_stored_reports();
    }
    case kBluetoothLoopback:
      is_in_loopback_ = word.value != 0;
      HMX_os_log(kLogDebug, "enabling loopback mode: %u", u32{is_in_loopback_});
      return;
    default: HMX_os_log(kLogDebug, "unexpected: msg=%016llx", static_cast<unsigned long long>(word.word));
  }
}

// Handles the messages that start the link. A start message is accepted at any time: the controller may have restarted,
// and then expects no answers to its earlier messages. A controller that repeats its start message can also repeat the
// following message, and the host can switch the link off and on between the two. So an unexpected second message is
// ignored.
void MailboxSharedControlBlockEndpoint::handle_handshake(BluetoothMailboxWord word) {
  if (word.command == PELMO_BEV_START) {
    if (word.value != kBluetoothLinkVersion) HMX_assert_fail(word.word);
    // In loopback mode, there can be unread answers even before the first start message.
    if (handshake_ != awaiting_start || awaits_acknowledgement_) {
      enable_link(false);
      enable_link(true);
    }
    HMX_os_log(kLogDebug, "sending PELMO_BEV_START");
    handshake_ = awaiting_ready;
    return send_word(PELMO_BEV_START, kBluetoothLinkVersion);
  }
  if (handshake_ != awaiting_ready) {
    HMX_os_log(kLogDebug, "unhandled SCB ep cmd 0x%x:0x%x", static_cast<u32>(word.command), handshake_);
    return;
  }
  HMX_os_log(kLogDebug, "sending PELMO_BEV_TRANSPORT_READY");
  handshake_ = ready;
  send_word(PELMO_BEV_TRANSPORT_READY, 0);
}

void MailboxSharedControlBlockEndpoint::read_record() {
  std::array<u32, kMaxRecordSize / sizeof(u32)> words{};
  const volatile u32* const block = reinterpret_cast<const volatile u32*>(bluetooth_control_window.base);
  words[0] = block[0];
  const auto header = Reader(bytes_of(words)).read<BluetoothRecordHeader>();
  const u64 size = sizeof header + header.size;
  if (header.size > BluetoothRecordHeader::kMaxPayloadSize || size > bluetooth_control_window.size)
    HMX_assert_fail(header.size);
  for (u32 i = 1; i * sizeof(u32) < size; ++i) words[i] = block[i];
  send_word(kBluetoothAcknowledge, header.sequence);
  ++received_;
  adapter_.receive(0, Bytes(bytes_of(words)).first(size));
}
