// An image as the build makes it: its segments, names, UUID and patch records. Whatever is wrong with the file throws
// std::runtime_error with the reason.
#pragma once
#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "host/image/patch_records.h"
#include "host/image/symbols.h"

namespace host {

std::string image_file(std::string_view name);  // where the build puts it

class Image {
 public:
  explicit Image(std::string_view name);  // one that the build has made
  explicit Image(std::vector<std::byte> file);
  Image(Image&&) = default;

  struct Section {
    std::string name;
    u64 address, size;
    bool is_code, is_zero_fill;
  };
  struct Segment {
    std::string name;
    u64 address, size;  // the content may be shorter: zeros follow
    std::span<const std::byte> content;
    std::vector<Section> sections;
  };
  std::span<const Segment> segments() const { return segments_; }
  const Segment& segment(std::string_view name) const;

  // The running image is one piece of memory: the read-only segment and the data segment. Other segments are placed
  // by whoever knows where they belong.
  u64 memory_size() const;
  void copy_to(std::span<std::byte> memory) const;

  // The path of a source file that logs, by its end; the end itself if it could be several.
  std::string source_path(const std::string& end) const;

  std::array<u8, 16> uuid{};
  u64 entry = 0;
  Symbols symbols;
  PatchRecords& patches() { return patches_; }  // changes take effect in later copies

 private:
  void read_segment(std::span<const std::byte> command);
  void read_symbols(std::span<const std::byte> command);
  std::span<std::byte> find_patches();
  std::span<std::byte> part(u64 offset, u64 size, const char* what);      // of the file
  std::span<std::byte> content(u64 address, u64 size, const char* what);  // of a segment

  std::vector<std::byte> file_;
  std::vector<Segment> segments_;
  PatchRecords patches_{{}};
};

}  // namespace host
