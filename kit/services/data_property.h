// Reads settings that are stored as little-endian data in the built-in service tree. They are searched at the service
// and then at its providers.
#pragma once
#include <cstring>
#include <optional>
#include <vector>

#include "kit/services/service.h"

Ref<ZLKData> find_data(const ZLKService& service, const char* key);  // null if there is none

// Reads a number that is stored as data of any length up to 4 bytes, or as a number object.
std::optional<u32> find_u32(const ZLKService& service, const char* key);
inline u32 find_u32(const ZLKService& service, const char* key, u32 default_value) {
  return find_u32(service, key).value_or(default_value);
}
inline bool is_flag_set(const ZLKService& service, const char* key) {
  return find_u32(service, key, 0) & 0xFF;
}

// Reads a record. Returns nothing if the data does not have exactly the record's size.
template <typename Record>
std::optional<Record> find_record(const ZLKService& service, const char* key) {
  const auto data = find_data(service, key);
  if (!data || data->getLength() != sizeof(Record)) return std::nullopt;
  Record record;
  std::memcpy(&record, data->getBytesNoCopy(), sizeof record);
  return record;
}

// Returns all complete records.
template <typename Record>
std::vector<Record> find_records(const ZLKService& service, const char* key) {
  const auto data = find_data(service, key);
  std::vector<Record> records(data ? data->getLength() / sizeof(Record) : 0);
  if (!records.empty()) std::memcpy(records.data(), data->getBytesNoCopy(), records.size() * sizeof(Record));
  return records;
}
