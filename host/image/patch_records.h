// The records through which the loader hands addresses and settings to an image before it starts.
#pragma once
#include <span>
#include <string_view>
#include <vector>

#include "common/types.h"

namespace host {

// Tags and lengths are the image's own. Filling a record that it lacks or that is too short throws std::runtime_error.
class PatchRecords {
 public:
  explicit PatchRecords(std::span<std::byte> section);

  bool has(u32 tag) const { return find(tag) != nullptr; }
  std::span<std::byte> value(u32 tag) const;
  u64 number(u32 tag) const;  // of at most 8 bytes
  std::string_view text(u32 tag) const;

  void set(u32 tag, u64 number);
  void set(u32 tag, std::string_view text);  // the rest of the record becomes zero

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
