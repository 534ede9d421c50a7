// Passes the messages that an endpoint receives to services, and converts the services' reports and answers to
// messages.
#pragma once
#include "common/link/iop_ringbuffer.h"
#include "common/link/packet.h"
#include "hub/framework/services/service.h"

class HMXEndpoint;
struct ServiceRecord;
enum class EndpointState : u32;

class EndpointAdapter {
 public:
  EndpointAdapter(const EndpointAdapter&) = delete;

  void connect(ServiceRecord& service, u32 connection);  // called during the start of the image
  void ready();
  virtual void stateChanged(EndpointState state);

  virtual void receive(u32 connection, Bytes message) = 0;  // called on the endpoint's run loop
  virtual void send_answers() {}                            // sends answers that were waiting for space
  // Sends a report that consists of a header and its payload. Can be called from any thread. Returns false if the
  // report is lost.
  [[nodiscard]] virtual bool sendReport(const ServiceRecord& service, u32 reason, u32 flags,
                                        std::span<const PayloadPart> parts) = 0;

 protected:
  struct Connection {
    ServiceRecord& service;
    u32 id;
    Connection* next = nullptr;
    u32 commands = 0;  // number of unanswered commands
  };

  constexpr explicit EndpointAdapter(HMXEndpoint& endpoint) : endpoint_(endpoint) {}
  ~EndpointAdapter() = default;

  HMXEndpoint& endpoint_;
  Connection* connections_ = nullptr;

 private:
  void notify_services(EndpointEvent event, HostPowerState power = {});
};

// Adapter for messages that consist of packets, as in rings (common/link/packet.h). Every command is answered as soon
// as there is space for the answer, even if its service is stopped or refuses it.
class PacketAdapter final : public EndpointAdapter {
 public:
  constexpr explicit PacketAdapter(HMXEndpoint& endpoint) : EndpointAdapter(endpoint) {}

  // Returns whether there is space for answers. If not, new commands stay in the ring.
  bool has_space() const;
  void send_answers() override;
  void stateChanged(EndpointState state) override;
  void receive(u32 connection, Bytes message) override;
  bool sendReport(const ServiceRecord& service, u32 reason, u32 flags,
                  std::span<const PayloadPart> parts) override;

 private:
  struct DeliveredPacket;

  static void answer_command(HMX_command& command, IoStatus status);
  void handle_packet(Connection& connection, const Packet& packet);
  void answer(DeliveredPacket& command);
  bool send_answer(const DeliveredPacket& command);
  u32 find_connection_id(const ServiceRecord& service) const;
  bool send(u32 connection, u64 time, std::span<const PayloadPart> parts, u32 flags, u32 reason);

  // The following members are protected by the endpoint's lock.
  u16 sequence_ = 0;
  RunLoopTask* first_answer_ = nullptr;
  RunLoopTask** last_answer_ = &first_answer_;
  bool waits_for_room_ = false;
};
