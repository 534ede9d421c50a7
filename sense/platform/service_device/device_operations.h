// Calls operations of devices by name, independent of the module that has registered them:
//
//   hid_msg message{.header = {.type = kHidGet, .length = 1}, .report = 0xD0};
//   ferrane_hid_request_handler(&message);
#pragma once
#include "sense/platform/service_device/relayed_operations.h"

template <u8 interface>
void answer_request(hid_msg* message) {
  answer_device_request(interface, message);
}
template <u8 interface>
u32 write_property(u16 selector, comm_iovec* value) {
  return write_device_property(interface, selector, value);
}
template <u8 interface>
u32 read_property(u16 selector, comm_iovec* value) {
  return read_device_property(interface, selector, value);
}

inline constexpr auto tulvo_hid_request_handler = answer_request<kTouch>,
                      ferrane_hid_request_handler = answer_request<kFerrane>,
                      telurix_hid_request_handler = answer_request<kTelurix>,
                      kelsund_hid_request_handler = answer_request<kKelsund>,
                      kelsund_hid_request_handler_gen2 = answer_request<kKelsund>,
                      optical_hid_request_handler = answer_request<kOptical>,
                      optical_hid_request_handler_gen2 = answer_request<kOptical>,
                      vandrel_hid_request_handler = answer_request<kVandrel>;

// Functions that write a property of a device. They return 0 on success.
inline constexpr auto ferrane_prop_write = write_property<kFerrane>, ferrane_prop_set = ferrane_prop_write,
                      telurix_prop_set = write_property<kTelurix>,
                      kelsund_prop_write = write_property<kKelsund>,
                      optical_prop_write = write_property<kOptical>,
                      vandrel_prop_write = write_property<kVandrel>,
                      merva_property_set = write_property<kMerva>;
inline constexpr auto ferrane_prop_read = read_property<kFerrane>, ferrane_prop_get = ferrane_prop_read,
                      telurix_property_get = read_property<kTelurix>, telurix_prop_get = telurix_property_get,
                      kelsund_prop_read = read_property<kKelsund>,
                      optical_prop_read = read_property<kOptical>,
                      vandrel_prop_read = read_property<kVandrel>, merva_property_get = read_property<kMerva>;

template <u8 interface, u32 flags>
u32 send_report(const void* report, u32 length) {
  return comm_iface_send(interface, report, length, flags);
}
inline constexpr auto ferrane_iface_send = send_report<kFerrane, kSendImmediately>,
                      ferrane_iface_send_wake = send_report<kFerrane, kSendAndWakeHost>,
                      vandrel_iface_send_wake = send_report<kVandrel, kSendAndWakeHost>;
inline void telurix_wake_host() { comm_wake_host(kTelurix); }
