// The endpoint for the Bluetooth controller. It is off until the host enables it.
#pragma once
#include "hub/framework/endpoints/control_block_endpoint.h"
#include "hub/framework/run_loops/endpoint_source.h"
#include "hub/links/bluetooth/protocol.h"

// Validates the records for the controller and sets their sequence numbers. Passes the controller's records to
// "bev-pelmo-bt-control" and "rhune-supervisor".
class PelmoBTSCBEndpointAdapter final : public EndpointAdapter {
 public:
  constexpr explicit PelmoBTSCBEndpointAdapter(HMXEndpoint& endpoint) : EndpointAdapter(endpoint) {}

  void receive(u32 connection, Bytes record) override;
  bool sendReport(const ServiceRecord& service, u32 reason, u32 flags,
                  std::span<const PayloadPart> parts) override;
  void stateChanged(EndpointState state) override;

 private:
  u8 sequence_ = 0;
};

class MailboxSharedControlBlockEndpoint final : public SharedControlBlockEndpoint {
 public:
  constexpr MailboxSharedControlBlockEndpoint()
      : SharedControlBlockEndpoint(
            {.name = "pelmo-bluetooth", .kind = EndpointKind::bluetooth, .options = kStartsInBackground},
            adapter_),
        adapter_(*this) {}

  void init(RunLoop&) override {}
  void start(RunLoop& run_loop) override;
  void enable_link(bool on);
  bool is_in_loopback() const { return is_in_loopback_; }
  u32 max_record_size() const { return capacity_; }

 private:
  enum Handshake : u32 { idle, awaiting_start, awaiting_ready, ready };

  bool canSend() const override { return !awaits_acknowledgement_; }
  void signalPeer(u8 sequence) override;
  void send_word(BluetoothCommand command, u64 value) { words_.send(bluetooth_word(command, value).word); }

  void handle_words();
  void dispatch_word(BluetoothMailboxWord word);
  void handle_handshake(BluetoothMailboxWord word);
  void read_record();
  void publish_state();

  PelmoBTSCBEndpointAdapter adapter_;
  EndpointRunLoopEventSource words_{};
  Handshake handshake_ = idle;
  u16 received_ = 0;
  bool awaits_acknowledgement_ = false, is_in_loopback_ = false;
};
extern MailboxSharedControlBlockEndpoint HMX_bluetooth_link;
