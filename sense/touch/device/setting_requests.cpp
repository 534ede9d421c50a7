#include "sense/touch/device/setting_requests.h"

#include <cstring>

#include "sense/touch/device/controller.h"

// The answer to a SET contains no data, even if the controller has returned some.
static u32 forward_request(std::span<u8> message, u32 length) {
  const HidHeader header = hid_header(message);
  const u32 answered = tulvo_ctl_request(message, length);
  return header.type == kHidGet ? answered : finish_answer(message, header, hid_header(message).status);
}

u32 handle_shared_request(const HidRequests& shared, std::span<u8> message, u32 length) {
  const HidHeader header = hid_header(message);
  const HidRequest* const request = shared.find(message[sizeof header]);
  const bool is_get = header.type == kHidGet;
  if (!request || (is_get && !request->get.run)) return forward_request(message, length);
  const u32 answered = answer_hid_request(shared, message, length);
  const HidHeader answer = hid_header(message);
  if (is_get || answer.status != IoStatus::ok) return answered;
  std::memcpy(message.data(), &header, sizeof header);
  return forward_request(message, length);
}
