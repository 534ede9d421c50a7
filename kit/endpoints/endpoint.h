// The endpoints as services. Each registers when its other side has connected to it; then clients open sessions on it
// (session.h), each with a number of its own.
#pragma once
#include <vector>

#include "kit/endpoints/transport.h"
#include "kit/services/dt_service.h"

class ZLKMBIRoute : public ZLKDTService {
  KIT_CLASS(ZLKMBIRoute, ZLKDTService);

 public:
  constexpr explicit ZLKMBIRoute(u32 route = KSQ_ANY_ROUTE) : route(route) {}
  u32 route;
};

class ZLKEndpoint : public ZLKDTService {
  KIT_CLASS(ZLKEndpoint, ZLKDTService);

 public:
  constexpr ZLKEndpoint(u32 number, bool registers_on_start)
      : ZLKDTService(registers_on_start), number(number) {}
  virtual Ref<ZLKEndpointInterface> createInterface(Ref<ZLKDictionary>) { return nullptr; }
  virtual void destroyInterface(ZLKEndpointInterface&) {}
  const u32 number;
};

// One that the kernel or the framebuffer serves: it has a place in the tree and no sessions.
class ZLKBuiltinAPMailboxEndpoint : public ZLKEndpoint {
  KIT_CLASS(ZLKBuiltinAPMailboxEndpoint, ZLKEndpoint);

 public:
  constexpr explicit ZLKBuiltinAPMailboxEndpoint(u32 number) : ZLKEndpoint(number, true) {}
};

class ZLKEndpointImplBase : public ZLKEndpoint, protected MailboxSharedMemoryEndpoint::Client {
  KIT_CLASS(ZLKEndpointImplBase, ZLKEndpoint);

 public:
  constexpr ZLKEndpointImplBase(u32 number, const LinkManner& manner, PacketVersion version)
      : ZLKEndpoint(number, false), transport_(*this, manner), version_(version) {}

  bool handleStart(ZLKService* provider) override;
  Ref<ZLKEndpointInterface> createInterface(Ref<ZLKDictionary> properties) override;
  void destroyInterface(ZLKEndpointInterface& interface) override;
  bool handlePowerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states,
                              void* context) override;

  // For the sessions. An answer is never refused for want of room.
  IoStatus sendPacket(u32 interface, Packet packet, std::initializer_list<Bytes> payload);

 protected:
  // A session that the other side offers: the properties that a report describes, or null if it is no offer.
  virtual Ref<ZLKDictionary> read_offer(const Packet& report) const = 0;
  static Ref<ZLKString> published_name(Bytes report);      // at its start
  virtual bool answers_strangers() const { return true; }  // commands to sessions that don't exist

  MailboxSharedMemoryEndpoint transport_;

 private:
  void handleMessage(const RingRecord& record) override;
  void endpointStateChanged(SessionEvent event) override;
  void take_offer(u32 interface, const Packet& packet);
  void take_packet(ZLKEndpointInterface& interface, const Packet& packet);
  void take_command(ZLKEndpointInterface& interface, const Packet& packet);
  Ref<ZLKEndpointInterface> find(u32 interface) const;

  const PacketVersion version_;
  mutable _ksq_lock lock_;
  std::vector<Ref<ZLKEndpointInterface>> interfaces_;  // guarded by lock_
  u32 next_interface_ = 0;
  u32 messages_ = 0;
};

// To the host.
class ZLKMailboxRemoteSharedMemoryEndpoint : public ZLKEndpointImplBase {
  KIT_CLASS(ZLKMailboxRemoteSharedMemoryEndpoint, ZLKEndpointImplBase);

 public:
  static constexpr u32 kRing = 16384;
  constexpr explicit ZLKMailboxRemoteSharedMemoryEndpoint(u32 number)
      : ZLKEndpointImplBase(number,
                            {.opening = LinkOpening::is_greeted, .rings = {.reads = kRing, .writes = kRing}},
                            PacketVersion::display) {}

 private:
  Ref<ZLKDictionary> read_offer(const Packet& report) const override;
};
