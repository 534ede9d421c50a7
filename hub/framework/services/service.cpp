#include "hub/framework/services/service.h"

#include <algorithm>
#include <memory>

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/services/client.h"
#include "hub/framework/services/registry.h"
#include "hub/framework/services/reports.h"
#include "kernel/crash.h"

void HMX_command_complete(HMX_command& command, IoStatus status) {
  const auto completion = std::exchange(command.completion, nullptr);
  if (!completion) KSQ_abort("command already completed");
  completion(command, status);
}
void HMX_command_complete_buffer(HMX_command& command, IoStatus status, Bytes answer) {
  if (status == IoStatus::ok) command.reply.write_as_much_as_fits(answer.data(), answer.size());
  HMX_command_complete(command, status);
}

// Asks the extensions in turn. Returns the first result that is not `unsupported`.
template <typename ServiceCall>
IoStatus HMXService::call_extensions(ServiceCall call) const {
  for (HMXServiceExtension& extension : extensions)
    if (const IoStatus status = call(extension); status != IoStatus::unsupported) return status;
  return IoStatus::unsupported;
}

IoStatus HMXService::init(RunLoop& main) {
  for (HMXServiceExtension& extension : extensions)
    if (const IoStatus status = extension.init(main); status != IoStatus::ok) return status;
  return IoStatus::ok;
}
IoStatus HMXService::probe(u32&) { return IoStatus::ok; }
IoStatus HMXService::start(RunLoop&) { return IoStatus::ok; }
void HMXService::systemReady(RunLoop&) {}

void HMXService::announce() {
  if (endpoint && endpoint->kind == EndpointKind::host)
    HMX_endpoint_send_service_descriptor(*endpoint, *record);
}

IoStatus HMXService::getProperty(u32 key, Writer& out, Client client) {
  if (key == kTag) {
    if (!out.write(record->tag)) return IoStatus::bad_argument;
    if (extensions.is_empty()) return IoStatus::ok;
  }
  return call_extensions([&](auto& extension) { return extension.getProperty(key, out, client); });
}
IoStatus HMXService::setProperty(u32 key, Bytes data, Client client) {
  return call_extensions([&](auto& extension) { return extension.setProperty(key, data, client); });
}
IoStatus HMXService::getPropertyByName(std::string_view name, Writer& out, HMXServiceClient* client) {
  return call_extensions([&](auto& extension) { return extension.getPropertyByName(name, out, client); });
}
IoStatus HMXService::setPropertyByName(std::string_view name, Bytes data, HMXServiceClient* client) {
  return call_extensions([&](auto& extension) { return extension.setPropertyByName(name, data, client); });
}
IoStatus HMXService::processCommand(u32 code, Bytes data, Writer& out) {
  return call_extensions([&](auto& extension) { return extension.processCommand(code, data, out); });
}

IoStatus HMXService::getReportDescriptor(Writer&) { return IoStatus::unsupported; }
IoStatus HMXService::getReport(Bytes, Writer&) { return IoStatus::unsupported; }
IoStatus HMXService::setReport(Bytes, Writer&) { return IoStatus::unsupported; }
IoStatus HMXService::writeData(u32, Bytes, Client, const WriteReply*) { return IoStatus::unsupported; }
bool HMXService::matchesUsage(u32, u32) { return false; }
IoStatus HMXService::clientOpen(HMXServiceClient&) { return IoStatus::unsupported; }
IoStatus HMXService::clientClose(HMXServiceClient&) { return IoStatus::unsupported; }
IoStatus HMXService::setSuspended(bool) { return IoStatus::ok; }

void HMXService::notify(const Notification& notification) {
  if (notification.kind == Notification::general) handleNotification(notification);
}
void HMXService::handleNotification(const Notification&) {}

void HMXService::endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event, HostPowerState power) {
  switch (event) {
    case EndpointEvent::attached:
      if (endpoint) HMX_assert_fail_str("a second endpoint");
      endpoint = &from;
      return;
    case EndpointEvent::opened:
      if (endpoint == &from)
        ignore(HMX_service_register_data_callback(record, HMX_endpoint_forward_report, &from, &from));
      return;
    case EndpointEvent::power:
      if (power <= HostPowerState::on) endpointPowerChanged(from, power == HostPowerState::on);
  }
}
void HMXService::endpointPowerChanged(HMXEndpoint&, bool) {}

void HMXService::handleMessage(HMX_command& command) { HMX_command_complete(command, answer(command)); }

IoStatus HMXService::answer(HMX_command& command) {
  constexpr u64 kKey = sizeof(u32);
  const Bytes data = command.data;
  Reader reader(data);
  switch (command.code) {
    case kGetReportDescriptor: return getReportDescriptor(command.reply);
    case kGetReport: return getReport(data, command.reply);
    case kSetReport: return setReport(data, command.reply);
    case kGetProperty:
      if (data.size() != kKey) return IoStatus::bad_argument;
      return getProperty(reader.read<u32>(), command.reply, command.client);
    case kSetProperty:
      if (data.size() <= kKey) return IoStatus::bad_argument;
      return setProperty(reader.read<u32>(), data.subspan(kKey), command.client);
    case kGetPropertyByName: return get_property_by_name(reader, command.reply);
    case kSetPropertyByName: return set_property_by_name(reader);
    case kOpenClient: return open_client(data);
    case kCloseClient: return close_client(reader.read<u64>());
    default: return processCommand(command.code, data, command.reply);
  }
}

namespace {
std::string_view read_name(Reader& reader, u64 length) {
  constexpr u64 kMaxSize = 64;
  const Bytes field = reader.read_bytes(length);
  const std::string_view name(reinterpret_cast<const char*>(field.data()), std::min(field.size(), kMaxSize));
  return name.substr(0, name.find('\0'));
}
}  // namespace

IoStatus HMXService::get_property_by_name(Reader request, Writer& out) {
  const u64 client = request.read<u64>();
  const std::string_view name = read_name(request, request.remaining());
  return request.failed() ? IoStatus::bad_argument : getPropertyByName(name, out, findClient(client));
}

IoStatus HMXService::set_property_by_name(Reader request) {
  const u64 client = request.read<u64>();
  const u32 length = request.read<u32>();
  const std::string_view name = read_name(request, length);
  const Bytes data = request.read_bytes(request.remaining());
  return request.failed() ? IoStatus::bad_argument : setPropertyByName(name, data, findClient(client));
}

HMXServiceClient* HMXService::findClient(u64 id) const {
  for (HMXServiceClient& client : clients)
    if (client.id() == id) return &client;
  return nullptr;
}

IoStatus HMXService::open_client(Bytes request) {
  Reader reader(request);
  const auto wanted = reader.read<HMXServiceClient::Request>();
  if (reader.failed()) return IoStatus::bad_argument;
  // A process that ended without closing its client may have had the same id. Its memory must not be written any more.
  if (findClient(wanted.id)) ignore(close_client(wanted.id));
  auto client = std::make_unique<HMXServiceClient>(wanted);
  IoStatus status = client->map();
  if (status == IoStatus::ok) status = clientOpen(*client);
  if (status != IoStatus::ok) return HMX_failure(status);
  clients.append(client.release());
  return IoStatus::ok;
}

IoStatus HMXService::close_client(u64 id) {
  const std::unique_ptr<HMXServiceClient> client(findClient(id));
  if (!client) {
    ignore(HMX_failure(IoStatus::not_found));
    return IoStatus::ok;
  }
  ignore(clientClose(*client));
  clients.remove(client.get());
  return IoStatus::ok;
}
