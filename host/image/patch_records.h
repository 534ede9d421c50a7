// Patch records, in which the loader stores addresses and settings before it starts an image.
#pragma once
#include <span>
#include <string_view>
#include <vector>

#include "common/types.h"

namespace host {

// The image defines its tags and lengths. Setting a record that is missing or too short throws std::runtime_error.
class PatchRecords {
 public:
  explicit PatchRecords(std::span<std::byte> section);

  bool has(u32 tag) const { return find(tag) != nullptr; }
  std::span<std::byte> value(u32 tag) const;
  u64 number(u32 tag) const;  // for records of at most 8 bytes
  std::string_view text(u32 tag) const;

  void set(u32 tag, u64 number);
  void set(u32 tag, std::string_view text);  // fills the rest of the record with zeros

  struct Record {
    u32 tag;
    std::span<std::byte> value;
  };
  std::span<const Record> all() const { return records_; }

 private:
  const Record* find(u32 tag) const;

  std::vector<Record> records_;
};

}  // namespace host
