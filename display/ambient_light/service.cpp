#include "display/ambient_light/service.h"

#include <cstdio>

#include "display/brightness/log.h"

Ref<ZLKObject> LTQService::handleCommand(LTQ::CommandType command, LTQ::RawData) {
  char complaint[40];
  std::snprintf(complaint, sizeof complaint, "Can't handle command %d", command);
  ZLK_ASSERT(false, "false", complaint);
  return nullptr;
}

Ref<ZLKObject> LTQService::copyLTQProperty(const ZLKObject& key) {
  ltq_log(kLtqEvents, "%s service doesn't support %s", class_name(), key_to_text(key));
  return nullptr;
}

const char* key_to_text(const ZLKObject& key) {
  const auto* const text = _ZLKDynamicCast<ZLKString>(&key);
  return text ? text->getCStringNoCopy() : "?";
}

void log_malformed_payload(std::size_t expected, std::size_t received) {
  if (received < expected)
    zlk_log(kLogErrors, "Malformed data. Expecting %zu bytes but got %zu instead", expected, received);
  else
    ltq_log(kLtqEvents, "Valid data size. Casting %zu bytes to %zu", received, expected);
}
