// Operations of other devices that the host requests through the service device. Each request contains the other
// device's interface number and a selector, which chooses one of that device's values.
#pragma once
#include "sense/platform/interfaces/hid_device.h"

#pragma pack(push, 1)
struct DeviceSelector {
  u8 interface;
  u16 selector;
};
struct DevicePropertyValue : DeviceSelector {
  u32 value;
};
#pragma pack(pop)
extern DeviceSelector chosen_value, chosen_data;  // the selectors for the next reads

IoStatus set_device_value(const DevicePropertyValue& request);
IoStatus get_chosen_device_value(Writer& answer);
IoStatus write_device_data(std::span<const u8> selector_and_data);
IoStatus read_device_data(Writer& answer);
IoStatus start_device(const u8& interface);

// These functions access the device on the given interface. The u32 results are HidResult values.
void answer_device_request(u8 interface, hid_msg* message);
u32 write_device_property(u8 interface, u16 selector, comm_iovec* value);
u32 read_device_property(u8 interface, u16 selector, comm_iovec* value);

IoStatus to_io_status(u32 hid_result);
