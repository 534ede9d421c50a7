#include "kit/endpoints/endpoint.h"

#include <algorithm>
#include <cstring>

#include "common/reader.h"
#include "kernel/assert.h"
#include "kit/endpoints/out_of_line.h"
#include "kit/endpoints/packet_types.h"
#include "kit/log.h"
#include "kit/objects/unserialize.h"
#include "kit/work/time.h"

bool ZLKMBIRoute::handleStart(ZLKService*) {
  constexpr u32 kLoggedMessages = 128;
  if (outbox_) {
    route_ = KSQ_ANY_ROUTE;
    KSQ_require(_ksq_mbi_route_create(&route_, table_, outbox_, inbox_));
    KSQ_require(_ksq_mbi_route_set_started(route_, true));
    KSQ_require(KSQ_mbi_log_create(route_, kLoggedMessages));
    KSQ_require(_ksq_mbi_route_set_enabled(route_, true));
  }
  setNumberProperty("route", route_);
  return true;
}

bool ZLKEndpointImplBase::handleStart(ZLKService* provider) {
  const auto* const route = _ZLKDynamicCast<ZLKMBIRoute>(provider);
  ZLK_ASSERT(route, "route");
  setPropertyByName("ep-connected", ZLKFalse());
  if (transport_.startAsync(getWorkloop(), endpoint_handle(route->route(), number)) != KSQ_ST_OK)
    zlk_log(kLogErrors, "[%s:%p] failed to start endpoint", class_name(), static_cast<void*>(this));
  return true;
}

Ref<ZLKEndpointInterface> ZLKEndpointImplBase::createInterface(Ref<ZLKDictionary> properties) {
  properties = properties ? ZLKDictionary::withDictionary(*properties) : ZLKDictionary::create();
  if (!_ZLKDynamicCast<ZLKNumber>(properties->getObject("interface-id")))
    properties->setObject("interface-id",
                          ZLKNumber::withNumber(__atomic_fetch_add(&next_interface_, 1, __ATOMIC_RELAXED)));
  const Ref<ZLKEndpointInterface> interface = make<ZLKMailboxSharedMemoryEndpointInterface>();
  if (!attachAndStart(*this, interface, properties)) return nullptr;
  const LockGuard lock(lock_);
  interfaces_.push_back(interface);
  return interface;
}

// Ends a session. The session object stays until all its commands are answered, but accepts no new ones.
void ZLKEndpointImplBase::destroyInterface(ZLKEndpointInterface& interface) {
  const Ref<ZLKEndpointInterface> held(&interface);
  removeInterface(interface);
  interface.terminate();
}

void ZLKEndpointImplBase::removeInterface(const ZLKEndpointInterface& interface) {
  const LockGuard lock(lock_);
  std::erase_if(interfaces_, [&](const auto& other) { return other.get() == &interface; });
}

Ref<ZLKEndpointInterface> ZLKEndpointImplBase::find(u32 interface) const {
  const LockGuard lock(lock_);
  const auto found = std::ranges::find(interfaces_, interface, [](const auto& other) { return other->id(); });
  return found == interfaces_.end() ? nullptr : *found;
}

void ZLKEndpointImplBase::endpointStateChanged(SessionEvent event) {
  log_lifecycle("endpointStateChanged %#x", static_cast<u32>(event));
  // Must precede the notifications below: a session that is opened meanwhile reads this property to find out whether
  // the endpoint is connected.
  if (event == SessionEvent::connected) setPropertyByName("ep-connected", ZLKTrue());
  if (event == SessionEvent::will_disconnect || event == SessionEvent::terminated)
    setPropertyByName("ep-connected", ZLKFalse());
  std::vector<Ref<ZLKEndpointInterface>> interfaces;
  {
    const LockGuard lock(lock_);
    interfaces = interfaces_;  // copied, because sessions may be removed during the notifications
  }
  for (const auto& interface : interfaces) notify_session(*interface, event);
  if (event == SessionEvent::terminated && shared_allocations()) shared_allocations()->clear();
  if (event == SessionEvent::set_up) registerService();
}

void ZLKEndpointImplBase::notify_session(ZLKEndpointInterface& interface, SessionEvent event) {
  interface.handleEndpointEvent(event);
  // Clients have already removed their own sessions. A session without a client was only offered by the other side, and
  // is removed here.
  const bool is_removed = interface.state() & kInactive;
  if (event == SessionEvent::terminated && !is_removed && !interface.isOpen()) destroyInterface(interface);
}

bool ZLKEndpointImplBase::handlePowerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states,
                                                 void*) {
  const auto is_reached = [&](const char* threshold) {
    const u64 state = get_number(threshold, 0);
    return state != 0 && state >= states.next;
  };
  const auto is_left = [&](const char* threshold) {
    const u64 state = get_number(threshold, 0);
    return state != 0 && state < states.next;
  };
  if (states.current == states.next) return true;
  const bool is_local = source.kind == ZLKPowerSource::local;
  getWorkloop()->runAction([&] {
    if (is_left(is_local ? "local_stop_state" : "remote_stop_state"))
      transport_.start();
    else if (is_local && is_reached("local_shtdn_state"))
      transport_.shut_down();
    else if (is_reached(is_local ? "local_stop_state" : "remote_stop_state"))
      (void)transport_.stop();
  });
  return true;
}

// The message is copied, because the other side may change the record at any time.
void ZLKEndpointImplBase::handleMessage(const RingRecord& record) {
  const std::vector<std::byte> message(record.payload.begin(), record.payload.end());
  PacketReader packets(message);
  if (message.size() < sizeof(TransportHeader)) {
    zlk_log(kLogErrors, "%s: invalid TL packet", "handleMessage");
    return;
  }
  const auto interface = find(record.interface);
  if (!interface) {
    const auto packet = packets.next();
    if (!packet || !handle_published_interface(record.interface, *packet))
      refuse_message(record.interface, message);
    return;
  }
  if (packets.transport_version() != TransportHeader::kVersion) ZLKPanic("unsupported TL version");
  if (!packets.has_headers()) return;
  if (!supports_version(packets.version())) ZLKPanic("unsupported subpacket version");
  // If fewer bytes remain than a packet header has, they are padding.
  while (packets.remaining() >= sizeof(DisplayPacketHeader)) {
    const auto rest = std::span(message).last(packets.remaining());
    const auto header = Reader(rest).read<PacketHeaderBase>();
    const auto packet = packets.next();
    if (!packet) {
      zlk_log(kLogErrors, "%s: too small for payload (%zu < %u)", "handleSubPacketV3", rest.size(),
              header.size);
      return;
    }
    const bool is_known = handle_packet(*interface, *packet, header.version);
    if (!is_known || version_ == PacketVersion::hub) return;  // the hub sends a single packet in each message
  }
}

bool ZLKEndpointImplBase::supports_version(u8 version) const {
  const PacketVersion its{version};
  return its == version_ || (its == PacketVersion::display_v3 && version_ == PacketVersion::display);
}

bool ZLKEndpointImplBase::handle_published_interface(u32 interface, const Packet& packet) {
  if (packet.category != PacketCategory::report) return false;
  const auto properties = read_published_properties(packet);
  if (!properties) return false;
  properties->setObject("interface-id", ZLKNumber::withNumber(interface));
  properties->setObject("interface-remote", ZLKTrue());
  const auto offered = createInterface(properties);
  if (offered) offered->registerService();  // starts the drivers for it
  return bool{offered};
}

// Only the packet's header is read, so that a command with damaged data is answered, too.
void ZLKEndpointImplBase::refuse_message(u32 interface, Bytes message) {
  zlk_log(kLogErrors, "%s: no wrapper for packet with interface_id:%#x", "handleMessage", interface);
  const auto header = Reader(message.subspan(sizeof(TransportHeader))).read<DisplayPacketHeader>();
  const bool is_command = header.category() == PacketCategory::command ||
                          header.category() == PacketCategory::command_with_buffers;
  if (!is_command || !answers_unknown_sessions()) return;
  const IoStatus status = IoStatus::no_device;
  ignore(sendPacket(interface, {PacketCategory::response, header.type, header.sequence}, {bytes_of(status)}));
}

// The session is removed immediately, because its number may be used for the next offer.
void ZLKEndpointImplBase::handle_terminated_interface(Ref<ZLKEndpointInterface> interface) {
  removeInterface(*interface);
  transport_.dispatch_async([this, interface] {
    for (const SessionEvent event : {SessionEvent::will_disconnect, SessionEvent::terminated})
      notify_session(*interface, event);
  });
}

bool ZLKEndpointImplBase::handle_packet(ZLKEndpointInterface& interface, const Packet& packet,
                                        PacketVersion version) {
  switch (packet.category) {
    case PacketCategory::report:
      if (interface.is_remote() && packet.type == kPacketSessionTerminated && version_ != PacketVersion::hub)
        handle_terminated_interface(&interface);
      else
        interface.handleReport(packet);
      return true;
    case PacketCategory::response: interface.handleResponse(packet); return true;
    case PacketCategory::command:
    case PacketCategory::command_with_buffers: handle_command(interface, packet, version); return true;
  }
  zlk_log(kLogErrors, "%s: un-supported category", "handleSubPacketV3");
  return false;
}

void ZLKEndpointImplBase::handle_command(ZLKEndpointInterface& interface, const Packet& packet,
                                         PacketVersion version) {
  constexpr std::size_t kCommandHeader = sizeof(u32);
  if (packet.payload.size() < kCommandHeader) {
    interface.handleCommand({interface, packet}, {}, IoStatus::bad_argument);
    return;
  }
  Bytes payload = packet.payload.subspan(kCommandHeader);
  if (packet.category == PacketCategory::command) {
    interface.handleCommand({interface, packet}, payload);
    return;
  }
  const auto buffers = make<OutOfLineBuffers>();
  const IoStatus status = buffers->map(payload, version, shared_allocations());
  if (status != IoStatus::ok) {
    interface.handleCommand({interface, packet}, {}, status);
    return;
  }
  if (buffers->has_input()) payload = buffers->input();
  interface.handleCommand({interface, packet, buffers}, payload);
}

IoStatus ZLKEndpointImplBase::sendPacket(u32 interface, Packet packet, std::initializer_list<Bytes> payload) {
  u64 size = 0;
  for (const Bytes part : payload) size += part.size();
  packet.time = pyx_time_now_ticks();
  const auto message = static_cast<u16>(__atomic_add_fetch(&messages_, 1, __ATOMIC_RELAXED));
  const PacketHeaders headers(packet, size, message, packet.time, version_);
  std::array<Bytes, 4> parts{headers.bytes()};
  ZLK_ASSERT(payload.size() < parts.size(), "payload.size() < parts.size()");
  std::ranges::copy(payload, &parts[1]);
  const auto all = std::span(parts).first(1 + payload.size());
  if (packet.category == PacketCategory::response)
    return transport_.send_or_queue(all, interface, kRingDoorbellNow);
  const bool must_arrive = packet.category == PacketCategory::report && is_session_notification(packet.type);
  return must_arrive ? transport_.send_or_queue(all, interface) : transport_.send(all, interface);
}

// Replaces an answer that is too long by an error status, so that the sender of the command gets an answer.
bool ZLKEndpointImplBase::replace_with_error(std::vector<std::byte>& message) const {
  const IoStatus status = IoStatus::no_space;
  const auto packet = PacketReader(message).next();
  if (!packet || packet->category != PacketCategory::response || packet->payload.size() <= sizeof status)
    return false;
  const u16 number = Reader(message).read<TransportHeader>().sequence;
  const PacketHeaders headers(*packet, sizeof status, number, packet->time, version_);
  message.clear();
  for (const Bytes part : {headers.bytes(), bytes_of(status)})
    message.insert(message.end(), part.begin(), part.end());
  return true;
}

Ref<ZLKString> ZLKEndpointImplBase::published_name(Bytes report) {
  std::array<char, kPublishedNameSize + 1> text{};
  std::memcpy(text.data(), report.data(), std::min(report.size(), kPublishedNameSize));
  return ZLKString::withCString(text.data());
}

Ref<ZLKDictionary> ZLKMailboxRemoteSharedMemoryEndpoint::read_published_properties(
    const Packet& report) const {
  if (report.type != kPacketSessionPublished || report.payload.size() < kPublishedNameSize) return nullptr;
  const Bytes rest = report.payload.subspan(kPublishedNameSize);
  auto properties = rest.empty() ? nullptr : _ZLKDynamicCast<ZLKDictionary>(ZLKUnserializeBinary(rest));
  if (!properties) properties = ZLKDictionary::create();
  if (!properties->getObject("name")) properties->setObject("name", published_name(report.payload));
  return properties;
}

bool ZLKBEVEndpoint::handleStart(ZLKService* provider) {
  transport_.set_peer_memory(address_.read(), size_.read());
  return ZLKEndpointImplBase::handleStart(provider);
}

Ref<ZLKDictionary> ZLKBEVEndpoint::read_published_properties(const Packet& report) const {
  constexpr u32 kOffer = 0xC0;
  constexpr std::size_t kShortest = 44;
  if (report.type != kOffer || report.payload.size() < kShortest) return nullptr;
  Reader reader(report.payload.subspan(kPublishedNameSize));
  auto properties = ZLKDictionary::create();
  properties->setObject("name", published_name(report.payload));
  properties->setObject("service_id", ZLKNumber::withNumber(reader.read<u32>()));
  return properties;
}
