// Reads an image file: segments, symbols, UUID and patch records. Throws std::runtime_error with the reason if the file
// is damaged.
#pragma once
#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "host/image/patch_records.h"
#include "host/image/symbols.h"

namespace host {

std::string image_path(std::string_view name);  // returns the path in the build folder

class Image {
 public:
  explicit Image(std::string_view name);  // reads an image from the build folder
  explicit Image(std::vector<std::byte> file);
  Image(Image&&) = default;

  struct Section {
    std::string name;
    u64 address, size;
    bool is_code, is_zero_fill;
  };
  struct Segment {
    std::string name;
    u64 address, size;  // the content may be shorter than `size`; the rest is zero
    std::span<const std::byte> content;
    std::vector<Section> sections;
  };
  std::span<const Segment> segments() const { return segments_; }
  const Segment& segment(std::string_view name) const;

  // The size and the contents of the segments __TEXT and __DATA, which occupy one range of memory. The caller loads all
  // other segments.
  u64 memory_size() const;
  void copy_to(std::span<std::byte> memory) const;

  // Returns the full path of a source file, given the end of the path. Searches the image's strings, which contain the
  // paths of all files that write log lines. Returns the given end if no path or several paths match.
  std::string source_path(const std::string& end) const;

  std::array<u8, 16> uuid{};
  u64 entry = 0;
  Symbols symbols;
  PatchRecords& patches() { return patches_; }  // changes take effect when the image is next loaded

 private:
  void read_segment(std::span<const std::byte> command);
  void read_symbols(std::span<const std::byte> command);
  std::span<std::byte> find_patch_area();
  std::span<std::byte> file_range(u64 offset, u64 size, const char* what);   // returns a part of the file
  std::span<std::byte> content_at(u64 address, u64 size, const char* what);  // returns a part of a segment

  std::vector<std::byte> file_;
  std::vector<Segment> segments_;
  PatchRecords patches_{{}};
};

}  // namespace host
