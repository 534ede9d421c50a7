#include "host/image/image.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "common/reader.h"
#include "host/image/macho.h"
#include "kernel/protocol/image_information.h"

namespace host {
namespace {
void require_valid_image(bool condition, const std::string& error) {
  if (!condition) throw std::runtime_error("bad image: " + error);
}

std::vector<std::byte> read_file(const std::string& path) {
  std::vector<std::byte> bytes(std::filesystem::file_size(path));
  std::ifstream file(path, std::ios::binary);
  if (!file.read(reinterpret_cast<char*>(bytes.data()), bytes.size()))
    throw std::runtime_error("cannot read " + path);
  return bytes;
}

std::vector<std::byte> read_image(std::string_view name) {
  const std::string path = image_path(name);
  if (!std::filesystem::exists(path))
    throw std::runtime_error(
        path + " is not built. A test must name its images in its first lines: // needs: images/" +
        std::string(name));
  return read_file(path);
}

std::string name(const char (&field)[16]) { return {field, strnlen(field, sizeof field)}; }

bool is_inside(u64 address, u64 size, u64 outer_address, u64 outer_size) {
  return address >= outer_address && address - outer_address <= outer_size &&
         size <= outer_size - (address - outer_address);
}
}  // namespace

std::string image_path(std::string_view name) { return std::filesystem::path(IMAGE_FOLDER) / name; }

Image::Image(std::string_view name) : Image(read_image(name)) { symbols.program = image_path(name) + ".elf"; }

Image::Image(std::vector<std::byte> file) : file_(std::move(file)) {
  Reader reader(file_);
  const auto header = reader.read<macho::mach_header_64>();
  require_valid_image(header.magic == macho::MH_MAGIC_64 && header.cputype == macho::CPU_TYPE_ARM64 &&
                          header.filetype == macho::MH_PRELOAD,
                      "not a preloaded 64-bit arm64 program");

  Reader commands(reader.read_bytes(header.sizeofcmds));
  std::span<const std::byte> symbol_table;
  for (u32 i = 0; i < header.ncmds; ++i) {
    auto ahead = commands;
    const auto [kind, size] = ahead.read<macho::load_command>();
    const auto command = commands.read_bytes(size);
    require_valid_image(command.size() >= sizeof(macho::load_command), "its load commands pass their end");
    switch (kind) {
      case macho::LC_SEGMENT_64: read_segment(command); break;
      case macho::LC_SYMTAB:
        symbol_table = command;  // read it last: symbols refer to sections, which may follow
        break;
      case macho::LC_UUID:
        std::ranges::copy(Reader(command).read<macho::uuid_command>().uuid, uuid.begin());
        break;
      case macho::LC_UNIXTHREAD: entry = Reader(command).read<macho::arm_thread_command>().pc; break;
    }
  }
  const auto &text = segment("__TEXT"), &data = segment("__DATA");
  require_valid_image(is_inside(text.address, text.size, 0, data.address),
                      "__DATA does not lie behind __TEXT");
  if (!symbol_table.empty()) read_symbols(symbol_table);
  patches_ = PatchRecords(find_patch_area());
}

void Image::read_segment(std::span<const std::byte> command) {
  Reader reader(command);
  const auto from = reader.read<macho::segment_command_64>();
  Segment segment{.name = name(from.segname), .address = from.vmaddr, .size = from.vmsize};
  require_valid_image(from.vmsize <= ~from.vmaddr && from.filesize <= from.vmsize,
                      "the sizes of segment " + segment.name);
  segment.content = file_range(from.fileoff, from.filesize, "a segment's content");
  for (u32 i = 0; i < from.nsects && !reader.failed(); ++i) {
    const auto section = reader.read<macho::section_64>();
    require_valid_image(is_inside(section.addr, section.size, from.vmaddr, from.vmsize),
                        "a section outside of its segment");
    segment.sections.push_back({.name = name(section.sectname),
                                .address = section.addr,
                                .size = section.size,
                                .is_code = section.flags == macho::S_ATTR_CODE,
                                .is_zero_fill = section.flags == macho::S_ZEROFILL});
  }
  require_valid_image(!reader.failed(), "segment " + segment.name + " lacks sections");
  segments_.push_back(std::move(segment));
}

void Image::read_symbols(std::span<const std::byte> command) {
  const auto table = Reader(command).read<macho::symtab_command>();
  Reader entries(file_range(table.symoff, u64{table.nsyms} * sizeof(macho::nlist_64), "the symbol table"));
  const auto text = file_range(table.stroff, table.strsize, "the symbols' names");
  const std::string_view names(reinterpret_cast<const char*>(text.data()), text.size());

  std::vector<Section> sections;
  for (const auto& segment : segments_)
    sections.insert(sections.end(), segment.sections.begin(), segment.sections.end());
  while (entries.remaining()) {
    const auto symbol = entries.read<macho::nlist_64>();
    require_valid_image(symbol.n_strx < names.size() && symbol.n_sect <= sections.size(),
                        "a symbol without name or section");
    const auto name = names.substr(symbol.n_strx, names.find('\0', symbol.n_strx) - symbol.n_strx);
    symbols.add(name, symbol.n_value);
    if (symbol.n_sect && sections[symbol.n_sect - 1].is_code) symbols.add_function(name, symbol.n_value);
  }
  for (const auto& section : sections)
    if (section.is_code) symbols.add_code_end(section.address + section.size);
}

std::span<std::byte> Image::file_range(u64 offset, u64 size, const char* what) {
  require_valid_image(is_inside(offset, size, 0, file_.size()),
                      std::string(what) + " passes the end of the file");
  return std::span(file_).subspan(offset, size);
}

std::span<std::byte> Image::content_at(u64 address, u64 size, const char* what) {
  for (const auto& segment : segments_)
    if (is_inside(address, size, segment.address, segment.content.size()))
      return file_range(segment.content.data() - file_.data() + (address - segment.address), size, what);
  throw std::runtime_error(std::string("bad image: it lacks ") + what);
}

std::span<std::byte> Image::find_patch_area() {
  const auto block = content_at(segment("__TEXT").address + ImageInformation::offset,
                                sizeof(ImageInformation), "the information block");
  const auto information = Reader(block).read<ImageInformation>();
  require_valid_image(std::string_view(information.mark, sizeof information.mark) == "uuid",
                      "its information block has no mark");
  // The information block contains only the lower half of the patch records' address.
  const u64 upper_half = segment("__TEXT").address >> 32 << 32;
  return content_at(upper_half | information.patches, information.patches_size, "the patch records");
}

const Image::Segment& Image::segment(std::string_view name) const {
  const auto found = std::ranges::find(segments_, name, &Segment::name);
  require_valid_image(found != segments_.end(), "no segment " + std::string(name));
  return *found;
}

std::string Image::source_path(const std::string& end) const {
  const auto bytes = segment("__TEXT").content;
  const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  const std::string whole_end = end + '\0';
  std::string_view path;
  for (auto at = content.find(whole_end); at != content.npos; at = content.find(whole_end, at + 1)) {
    const auto start = content.rfind('\0', at) + 1;
    const std::string_view found = content.substr(start, at + end.size() - start);
    if (!path.empty() && path != found) return end;
    path = found;
  }
  if (path.starts_with("./")) path.remove_prefix(2);
  return path.empty() ? end : std::string(path);
}

u64 Image::memory_size() const {
  const auto& data = segment("__DATA");
  return data.address + data.size - segment("__TEXT").address;
}

void Image::copy_to(std::span<std::byte> memory) const {
  const auto start = segment("__TEXT").address;
  if (memory.size() < memory_size())
    throw std::runtime_error("the image needs " + std::to_string(memory_size()) +
                             " bytes of memory, but has only " + std::to_string(memory.size()));
  std::ranges::fill(memory.first(memory_size()), std::byte{0});
  for (const auto* name : {"__TEXT", "__DATA"}) {
    const auto& from = segment(name);
    std::ranges::copy(from.content, memory.begin() + (from.address - start));
  }
}

}  // namespace host
