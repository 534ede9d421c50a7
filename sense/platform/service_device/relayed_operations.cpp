#include "sense/platform/service_device/relayed_operations.h"

#include <algorithm>

DeviceSelector chosen_value, chosen_data;

IoStatus to_io_status(u32 hid_result) {
  switch (hid_result) {
    case kHidDone: return IoStatus::ok;
    case kHidBadArgument: return IoStatus::bad_argument;
    default: return IoStatus::error;
  }
}

void answer_device_request(u8 interface, hid_msg* message) {
  const hid_device* const device = comm_iface_device(interface);
  if (device)
    answer_hid_request(device->requests, message);
  else
    hid_req_unsupported(message);
}

u32 write_device_property(u8 interface, u16 selector, comm_iovec* value) {
  const hid_device* const device = comm_iface_device(interface);
  if (!device || (!device->write_data && device->properties.rows.empty())) return kHidBadArgument;
  if (device->write_data) return device->write_data(selector, value);
  const std::span data(static_cast<const u8*>(value->bytes), value->length);
  return device->properties.set(selector, data) == IoStatus::ok ? kHidDone : kHidFailed;
}

u32 read_device_property(u8 interface, u16 selector, comm_iovec* value) {
  const hid_device* const device = comm_iface_device(interface);
  if (!device) return kHidFailed;
  if (device->read_data) return device->read_data(selector, value);
  const HidProperty* const property = device->properties.find(selector);
  if (!property) return kHidFailed;
  *value = {property->place, property->size};
  return kHidDone;
}

IoStatus set_device_value(const DevicePropertyValue& request) {
  const hid_device* const device = comm_iface_device(request.interface);
  if (!device || !device->set_value) return IoStatus::bad_argument;
  u32 value = request.value;
  return to_io_status(device->set_value(request.selector, &value));
}

IoStatus get_chosen_device_value(Writer& answer) {
  const hid_device* const device = comm_iface_device(chosen_value.interface);
  if (!device || !device->get_value) return IoStatus::error;
  u32 value = 0;
  const IoStatus status = to_io_status(device->get_value(chosen_value.selector, &value));
  if (status == IoStatus::ok) answer.write(DevicePropertyValue{chosen_value, value});
  return status;
}

IoStatus write_device_data(std::span<const u8> selector_and_data) {
  DeviceSelector to;
  if (selector_and_data.size() <= sizeof to) return IoStatus::bad_argument;
  std::memcpy(&to, selector_and_data.data(), sizeof to);
  const auto data = selector_and_data.subspan(sizeof to);
  comm_iovec value{data.data(), static_cast<u32>(data.size())};
  return to_io_status(write_device_property(to.interface, to.selector, &value));
}

IoStatus read_device_data(Writer& answer) {
  comm_iovec value{};
  if (read_device_property(chosen_data.interface, chosen_data.selector, &value) != kHidDone)
    return IoStatus::error;
  constexpr u32 kMax = 828;
  answer.write(chosen_data);
  answer.write(value.bytes, std::min(value.length, kMax));
  return IoStatus::ok;
}

IoStatus start_device(const u8& interface) {
  const hid_device* const device = comm_iface_device(interface);
  if (!device || interface == kComm) return IoStatus::bad_argument;
  if (device->trigger) device->trigger();
  return IoStatus::ok;
}
