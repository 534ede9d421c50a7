// The services that share the commands about brightness: a root, to which all commands go, and its peers, which it finds
// as they register.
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

  // Any thread.
  virtual bool respondsToCommand(LTQ::CommandType) const { return false; }
  virtual Ref<ZLKObject> handleCommand(LTQ::CommandType command, LTQ::RawData payload);  // null: no answer
  virtual IoStatus setLTQProperty(const ZLKObject& /*key*/, ZLKObject* /*value*/) { return IoStatus::ok; }
  virtual Ref<ZLKObject> copyLTQProperty(const ZLKObject& key);
};

const char* text_of(const ZLKObject& key);  // for the log

// A payload of exactly this size, or nothing.
void report_malformed(std::size_t expected, std::size_t received);
template <typename Record>
std::optional<Record> read_payload(LTQ::RawData payload) {
  if (payload.size() != sizeof(Record)) {
    report_malformed(sizeof(Record), payload.size());
    return std::nullopt;
  }
  Record record;
  std::memcpy(&record, payload.data(), sizeof record);
  return record;
}
