// Requests to the touch controller, which may be unavailable.
#pragma once
#include <initializer_list>

#include "sense/platform/interfaces/hid_message.h"
#include "sense/touch/device/zembla.h"

extern bool tulvo_sensor_up;  // whether the controller has announced itself

// Passes a request on to the controller if it is available. Can be used as HidRequests::otherwise, so that the
// controller answers all requests that the firmware does not answer itself.
u32 tulvo_ctl_request(std::span<u8> message, u32 length);

// Requests from the firmware itself. They wait while the host's requests use the same channel.
class ControllerRequest {
 public:
  // These return false if the controller has refused the request or has not answered. The status is `no_device` if the
  // request could not be sent.
  bool set(u8 report, std::initializer_list<u8> data);
  bool set(u8 report, u32 value);
  bool get(u8 report);

  IoStatus status = IoStatus::ok;
  std::span<const u8> data;  // the answer without the report's number; valid until the next request

 private:
  bool send(HidMessageType type, u8 report, std::span<const u8> sent);

  u8 message_[sizeof(HidHeader) + kMaxReportSize];
};

void tulvo_reset_request();  // requests a reset from the host, since only the host can reset the controller
