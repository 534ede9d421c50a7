#include "sense/touch/device/setting_requests.h"

#include <cstring>

#include "sense/touch/device/controller.h"

u32 share_with_controller(const HidRequests& shared, std::span<u8> message, u32 length) {
  HidHeader header;
  std::memcpy(&header, message.data(), sizeof header);
  const HidRequest* const request = shared.find(message[sizeof header]);
  const bool is_get = header.type == kHidGet;
  if (!request || (is_get && !request->get.run)) return tulvo_ctl_request(message, length);
  const u32 answered = answer_hid_request(shared, message, length);
  HidHeader answer;
  std::memcpy(&answer, message.data(), sizeof answer);
  if (is_get || answer.status != IoStatus::ok) return answered;
  std::memcpy(message.data(), &header, sizeof header);
  return tulvo_ctl_request(message, length);
}
