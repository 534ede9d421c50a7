// Requests to the touch controller, which may be absent.
#pragma once
#include <initializer_list>

#include "sense/platform/interfaces/hid_message.h"
#include "sense/touch/device/zembla.h"

extern bool tulvo_sensor_up;  // it has announced itself

// The gate in front of it: as an HidRequests' `otherwise`.
u32 tulvo_ctl_request(std::span<u8> message, u32 length);

// The firmware's own. They wait for those of the host, which go the same way.
class ControllerRequest {
 public:
  // False: it has refused or did not answer. A status of `no_device`: it has not been asked.
  bool set(u8 report, std::initializer_list<u8> data);
  bool set(u8 report, u32 value);
  bool get(u8 report);

  IoStatus status = IoStatus::ok;
  std::span<const u8> data;  // behind the report's number, until the next request

 private:
  bool ask(HidMessageType type, u8 report, std::span<const u8> sent);

  u8 message_[sizeof(HidHeader) + kLargestReport];
};

void tulvo_reset_request();  // to the host: only it can reset the controller
