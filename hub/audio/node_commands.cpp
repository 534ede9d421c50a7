#include "hub/audio/node_commands.h"

#include <bit>

#include "common/bytes.h"
#include "hub/audio/amplifier/chip.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace {
IoStatus identify(Reader payload, Writer& out) {
  constexpr u32 kNone = ~0u;
  const u32 which = payload.read<u32>();
  if (payload.failed()) return log_node_failure(IoStatus::bad_argument);
  const NodeSet& nodes = kAllAudioNodes;
  const u32 identifier = which < nodes.size() ? audio_node_record(nodes[which]).identifier : kNone;
  return log_node_failure(out.write(identifier) ? IoStatus::ok : IoStatus::bad_argument);
}

IoStatus attach(AudioNodeBase& node, u32 client) {
  if (node.isAttached())
    return log_node_failure(FailureKind::condition, "!(pDevice->isAttached())", IoStatus::busy);
  return log_node_failure(FailureKind::call, "pDevice->attach(inClientId)", node.attach(client));
}
IoStatus detach(AudioNodeBase& node, u32 client) {
  return log_node_failure(FailureKind::call, "pDevice->detach(inClientId)", node.detach(client));
}

template <auto change>
IoStatus change_client(Reader payload, Writer&) {
  const u32 which = payload.read<u32>(), client = payload.read<u32>();
  if (payload.failed()) return log_node_failure(IoStatus::bad_argument);
  AudioNodeBase* const node = kAllAudioNodes.findByIdentifier(which);
  const IoStatus status =
      node ? change(*node, client) : log_node_failure(FailureKind::pointer, "pDevice", IoStatus::no_device);
  if (status != IoStatus::ok)
    HMX_log(kLogAudioError, "Failed to %s node '%s'", change == attach ? "attach" : "detach",
            FourCharacterText(which).text);
  return status;
}

// Returns a property of a node. The answer is the size, followed by the value.
IoStatus get_property(Reader payload, Writer& out) {
  const u32 node = payload.read<u32>(), property = payload.read<u32>();
  payload.read<u32>();  // unused
  if (payload.failed() || out.remaining() < sizeof(u32)) return log_node_failure(IoStatus::bad_argument);
  Writer value(out.free_space().subspan(sizeof(u32)));
  const IoStatus status = getDeviceProperty(node, property, value);
  if (status != IoStatus::ok) return status;
  const u32 size = static_cast<u32>(value.used());
  out.write(size);
  out.skip(size);
  return IoStatus::ok;
}

IoStatus set_property(Reader payload, Writer&) {
  const u32 node = payload.read<u32>(), property = payload.read<u32>();
  const Bytes value = payload.read_bytes(payload.read<u32>());
  return payload.failed() ? log_node_failure(IoStatus::bad_argument)
                          : setDeviceProperty(node, property, value);
}

IoStatus access_register(Reader payload, Writer& out) {
  const auto access = payload.read<RegisterAccess>();
  if (!payload.failed() && (access.address_size > 8 || std::popcount(access.address_size) != 1))
    return log_node_failure(IoStatus::unsupported);
  const Bytes address = payload.read_bytes(access.address_size);
  const u32 size = payload.read<u32>();
  if (access.is_write) {
    const Bytes data = payload.read_bytes(size);
    return payload.failed() ? log_node_failure(IoStatus::bad_argument)
                            : writeRegister(access.node, address, data);
  }
  if (payload.failed()) return log_node_failure(IoStatus::bad_argument);
  const std::span data = std::as_writable_bytes(out.free_space().first(std::min<u64>(size, out.remaining())));
  const IoStatus status = readRegister(access.node, address, data);
  if (status == IoStatus::ok) out.skip(data.size());
  return status;
}

// Prepares the amplifier for the system's shutdown: switches on its low-power mode and, unless `kKeepsPin` is set,
// drives its trigger pin low.
IoStatus enter_low_power(u32 mode) {
  constexpr u32 kKeepsPin = 1 << 2, kOn = 1, kPin = 3;
  if (!mode) return IoStatus::ok;
  const IoStatus status = log_node_failure(
      FailureKind::call, "sCS35L92.setProperty(VelkoBEVAudioPeripheralProperties::kEnableLowPowerMode, true)",
      setDeviceProperty('l92a', kLowPowerProperty, bytes_of(kOn)), "handleSystemShutdown");
  if (status != IoStatus::ok || mode & kKeepsPin) return status;
  return log_node_failure(
      FailureKind::call,
      "sCS35L92.setProperty(CS35L92Properties::kEnableGpioOutput0, ULMIS_PELMO_AUD_TRIG_GPIO_ID)",
      setDeviceProperty('l92a', kTriggerPinProperty, bytes_of(kPin)), "handleSystemShutdown");
}
IoStatus handleSystemShutdown(Bytes payload) {
  const u32 mode = Reader(payload).read<u8>();
  const IoStatus status =
      payload.empty() ? log_node_failure(FailureKind::condition, "inPropertyDataSize >= sizeof(uint8_t)",
                                         IoStatus::bad_argument)
                      : enter_low_power(mode);
  HMX_log(kLogAudioError, "%s: lpms:%#x -> %#x", "handleSystemShutdown", mode, static_cast<u32>(status));
  return status;
}

IoStatus handle_event(Reader payload, Writer&) {
  const u32 event = payload.read<u32>();
  const Bytes details = payload.read_bytes(payload.read<u32>());
  if (payload.failed() || event != kShutdownEventId) return log_node_failure(IoStatus::bad_argument);
  return handleSystemShutdown(details);
}

// This image has no debug commands, so each is refused.
IoStatus debug(Reader payload, Writer&) {
  if (payload.remaining() < sizeof(u32))
    return log_node_failure(FailureKind::condition, "!(1 > inArgc)", IoStatus::bad_argument);
  return log_node_failure(IoStatus::bad_argument);
}

using Handler = IoStatus (*)(Reader payload, Writer& out);
constexpr Handler kHandlers[] = {
    [](Reader, Writer&) { return IoStatus::ok; },
    identify,
    change_client<attach>,
    change_client<detach>,
    get_property,
    set_property,
    access_register,
    debug,
    handle_event,
};
}  // namespace

IoStatus handle_node_command(Bytes packet, Writer& out) {
  Reader reader(packet);
  const auto header = reader.read<AudioPacket>();
  if (reader.failed())
    return log_node_failure(FailureKind::condition, "!(sizeof(struct SubPacket) > inBufferSize)",
                            IoStatus::bad_argument);
  const Reader payload(reader.read_bytes(u64{header.length} - sizeof header));
  if (reader.failed()) return log_node_failure(IoStatus::bad_argument);
  const u32 code = static_cast<u32>(header.kind);
  if (code - kFirstNodeCommand < std::size(kHandlers))
    return kHandlers[code - kFirstNodeCommand](payload, out);
  HMX_log(kLogAudioError, "bad command code: 0x%x", code);
  return log_node_failure(IoStatus::bad_argument);
}
