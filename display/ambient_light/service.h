// Base class of the services that handle brightness commands. All commands are sent to the root service, which finds
// the other services when they register.
#pragma once
#include <cstring>
#include <optional>

#include "display/ambient_light/commands.h"
#include "kit/services/service.h"

namespace LTQ {
using RawData = std::span<const std::byte>;
}

class LTQService : public ZLKService {
  KIT_CLASS(LTQService, ZLKService);

 public:
  constexpr LTQService() = default;

  // May be called from any thread
  virtual bool respondsToCommand(LTQ::CommandType) const { return false; }
  // Returns null if there is no answer.
  virtual Ref<ZLKObject> handleCommand(LTQ::CommandType command, LTQ::RawData payload);
  virtual IoStatus setLTQProperty(const ZLKObject& /*key*/, ZLKObject* /*value*/) { return IoStatus::ok; }
  virtual Ref<ZLKObject> copyLTQProperty(const ZLKObject& key);
};

const char* key_to_text(const ZLKObject& key);  // returns the key as text for log messages

void log_malformed_payload(std::size_t expected, std::size_t received);
// Returns the payload as a record, or nothing if the payload has a different size.
template <typename Record>
std::optional<Record> read_payload(LTQ::RawData payload) {
  if (payload.size() != sizeof(Record)) {
    log_malformed_payload(sizeof(Record), payload.size());
    return std::nullopt;
  }
  Record record;
  std::memcpy(&record, payload.data(), sizeof record);
  return record;
}
