// Endpoints as services. An endpoint registers when the other side has connected to it. Then clients can open sessions
// on it (session.h), each with its own number.
#pragma once
#include <vector>

#include "kernel/image/patch.h"
#include "kit/endpoints/transport.h"
#include "kit/services/dt_service.h"

// A mailbox route. Without `outbox` and `inbox`, it is the route to the host, which the kernel has already opened;
// other routes are opened here.
class ZLKMBIRoute : public ZLKDTService {
  KIT_CLASS(ZLKMBIRoute, ZLKDTService);

 public:
  constexpr explicit ZLKMBIRoute(const KSQ_endpoint_record* table, KSQ_dev_handle* outbox = nullptr,
                                 KSQ_dev_handle* inbox = nullptr)
      : table_(table), outbox_(outbox), inbox_(inbox) {}

  bool handleStart(ZLKService* provider) override;
  u32 route() const { return route_; }

 private:
  const KSQ_endpoint_record* const table_;
  KSQ_dev_handle *const outbox_, *const inbox_;
  u32 route_ = 0;
};

class ZLKEndpoint : public ZLKDTService {
  KIT_CLASS(ZLKEndpoint, ZLKDTService);

 public:
  constexpr explicit ZLKEndpoint(u32 number) : ZLKDTService(false), number(number) {}
  virtual Ref<ZLKEndpointInterface> createInterface(Ref<ZLKDictionary>) { return nullptr; }
  virtual void destroyInterface(ZLKEndpointInterface&) {}
  const u32 number;
};

// An endpoint that is handled by the kernel or the framebuffer. It appears in the service tree, but has no sessions,
// and drivers and clients cannot find it.
class ZLKBuiltinAPMailboxEndpoint : public ZLKEndpoint {
  KIT_CLASS(ZLKBuiltinAPMailboxEndpoint, ZLKEndpoint);

 public:
  using ZLKEndpoint::ZLKEndpoint;
};

class ZLKEndpointImplBase : public ZLKEndpoint, protected MailboxSharedMemoryEndpoint::Client {
  KIT_CLASS(ZLKEndpointImplBase, ZLKEndpoint);

 public:
  constexpr ZLKEndpointImplBase(u32 number, const LinkConfig& config, PacketVersion version)
      : ZLKEndpoint(number), transport_(*this, config), version_(version) {}

  bool handleStart(ZLKService* provider) override;
  Ref<ZLKEndpointInterface> createInterface(Ref<ZLKDictionary> properties) override;
  void destroyInterface(ZLKEndpointInterface& interface) override;
  bool handlePowerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states,
                              void* context) override;

  virtual SharedAllocations* shared_allocations() {
    return nullptr;
  }  // null: the other side provides the shared memory

  u32 connection_count() const { return transport_.connection_count(); }

  // Sends a packet of a session. Answers, and reports about new and closed sessions, are never refused because of a
  // full ring.
  IoStatus sendPacket(u32 interface, Packet packet, std::initializer_list<Bytes> payload);

 protected:
  // If the report offers a session, returns its properties, otherwise null.
  virtual Ref<ZLKDictionary> read_published_properties(const Packet& report) const = 0;
  // Returns the session's name, with which the report begins.
  static Ref<ZLKString> published_name(Bytes report);
  // Returns whether commands to unknown sessions are answered.
  virtual bool answers_unknown_sessions() const { return true; }

  MailboxSharedMemoryEndpoint transport_;

 private:
  void handleMessage(const RingRecord& record) override;
  void endpointStateChanged(SessionEvent event) override;
  bool replace_with_error(std::vector<std::byte>& message) const override;
  void notify_session(ZLKEndpointInterface& interface, SessionEvent event);
  bool supports_version(u8 version) const;
  // Creates the session that the packet offers, if it offers one. Returns whether there is a new session.
  bool handle_published_interface(u32 interface, const Packet& packet);
  void refuse_message(u32 interface, Bytes message);  // for messages to unknown sessions
  void handle_terminated_interface(Ref<ZLKEndpointInterface> interface);
  bool handle_packet(ZLKEndpointInterface& interface, const Packet& packet, PacketVersion version);
  void handle_command(ZLKEndpointInterface& interface, const Packet& packet, PacketVersion version);
  Ref<ZLKEndpointInterface> find(u32 interface) const;
  void removeInterface(const ZLKEndpointInterface& interface);

  const PacketVersion version_;
  mutable _ksq_lock lock_;
  std::vector<Ref<ZLKEndpointInterface>> interfaces_;  // protected by `lock_`
  u32 next_interface_ = 0;
  u32 messages_ = 0;
};

// An endpoint to the host whose rings are in the host's memory
class ZLKMailboxRemoteSharedMemoryEndpoint : public ZLKEndpointImplBase {
  KIT_CLASS(ZLKMailboxRemoteSharedMemoryEndpoint, ZLKEndpointImplBase);

 public:
  static constexpr u32 kRingSize = 16384;
  constexpr explicit ZLKMailboxRemoteSharedMemoryEndpoint(u32 number)
      : ZLKEndpointImplBase(
            number,
            {.handshake = LinkHandshake::wait_for_ready, .rings = {.reads = kRingSize, .writes = kRingSize}},
            PacketVersion::display) {}

 private:
  Ref<ZLKDictionary> read_published_properties(const Packet& report) const override;
};

// An endpoint to the host whose rings are in the image's memory
class ZLKMailboxLocalSharedMemoryEndpoint : public ZLKMailboxRemoteSharedMemoryEndpoint {
  KIT_CLASS(ZLKMailboxLocalSharedMemoryEndpoint, ZLKMailboxRemoteSharedMemoryEndpoint);

 public:
  using ZLKMailboxRemoteSharedMemoryEndpoint::ZLKMailboxRemoteSharedMemoryEndpoint;
  SharedAllocations* shared_allocations() override { return &allocations_; }

 private:
  Ref<SharedAllocation> allocate_ring_memory(u64 size) override { return SharedAllocation::allocate(size); }
  SharedAllocations allocations_;
};

// An endpoint for the always-on processor, with a packet format of its own. Its rings are in memory that the loader has
// reserved for both processors.
class ZLKBEVEndpoint : public ZLKEndpointImplBase {
  KIT_CLASS(ZLKBEVEndpoint, ZLKEndpointImplBase);

 public:
  constexpr ZLKBEVEndpoint(u32 number, const Patch<u64>& address, const Patch<u32>& size)
      : ZLKEndpointImplBase(number, {.handshake = LinkHandshake::wait_for_ready}, PacketVersion::hub),
        address_(address),
        size_(size) {}

  bool handleStart(ZLKService* provider) override;

 private:
  Ref<ZLKDictionary> read_published_properties(const Packet& report) const override;
  bool answers_unknown_sessions() const override { return false; }

  const Patch<u64>& address_;
  const Patch<u32>& size_;
};
