#include "sense/platform/interfaces/hid_requests.h"

#include <algorithm>

const HidRequest* HidRequests::find(u8 id) const {
  for (const HidRequests* table = this; table; table = table->next)
    if (const auto row = std::ranges::find(table->rows, id, &HidRequest::id); row != table->rows.end())
      return &*row;
  return nullptr;
}

namespace {
struct RequestResult {
  IoStatus status;
  u32 length = 1;  // length of the report
};

RequestResult get(const HidRequest& request, u32 length, std::span<u8> space) {
  const u32 refused = request.length == kRequestLengthForSetAndRefusedGet ? length : 1;
  if (!request.get.run) return {IoStatus::not_permitted, refused};
  if (request.get.refuses_data && length != 1) return {IoStatus::bad_argument, refused};
  Writer writer(space);
  const IoStatus status = request.get.run(request.get, writer);
  const bool keeps_data = status == IoStatus::ok || request.length == kFullLengthForRefusedGet;
  return {status, keeps_data ? 1 + static_cast<u32>(writer.used()) : refused};
}

IoStatus handle_set_request(const HidRequest& request, std::span<const u8> data, bool fits) {
  if (!request.set.run) return IoStatus::not_permitted;
  if (!fits) return IoStatus::bad_argument;
  const IoStatus status = request.may_set ? request.may_set() : IoStatus::ok;
  return status == IoStatus::ok ? request.set.run(request.set, data) : status;
}

RequestResult set(const HidRequest& request, std::span<const u8> data) {
  const bool fits = data.size() >= request.set.min_size && data.size() <= request.set.max_size;
  const IoStatus status = handle_set_request(request, data, fits);
  const bool keeps_length = request.length == kRequestLengthForSet ||
                            request.length == kRequestLengthForSetAndRefusedGet ||
                            (request.length == kRequestLengthForSetOfWrongLength && !fits) ||
                            (request.length == kRequestLengthForRefusedSet && status != IoStatus::ok);
  return {status, keeps_length ? 1 + static_cast<u32>(data.size()) : 1};
}

// `report` contains the number and the data.
RequestResult answer(const HidRequest& request, HidMessageType type, std::span<u8> report,
                     std::span<u8> space) {
  return type == kHidGet ? get(request, static_cast<u32>(report.size()), space)
                         : set(request, report.subspan(1));
}
}  // namespace

u32 answer_hid_request(const HidRequests& requests, std::span<u8> message, u32 length) {
  const HidHeader header = hid_header(message);
  const auto report = message.subspan(sizeof header);
  const auto finish = [&](const RequestResult& answer) {
    return finish_answer(message, header, answer.status, answer.length);
  };
  if (header.type != kHidGet && header.type != kHidSet) return finish({IoStatus::unsupported});
  if (!header.length || length < sizeof header + header.length) return finish({IoStatus::bad_argument});

  const HidRequest* const request = requests.find(report[0]);
  if (!request && requests.otherwise) return requests.otherwise(message, length);
  if (!request || request->is_missing) return finish({IoStatus::unsupported});
  return finish(answer(*request, header.type, report.first(header.length), report.subspan(1)));
}

void answer_hid_request(const HidRequests& requests, hid_msg* message) {
  answer_hid_request(requests, bytes_of(message), sizeof *message);
}

void answer_hid_request(HidRequest request, hid_msg* message) {
  request.id = message->report;
  answer_hid_request(HidRequests{{&request, 1}}, message);
}
