// Turns a linked ELF image into a preloaded Mach-O image.
// The linker script names each section "SEGMENT,section"; sections without a comma are left out.
#include <elf.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <fstream>
#include <iostream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "host/macho.h"

namespace {
constexpr std::uint64_t page = 0x4000;
constexpr std::uint64_t round_up(std::uint64_t value) { return (value + page - 1) / page * page; }

using Bytes = std::string;

template <typename T>
void append(Bytes& to, const T& value) {
  to.append(reinterpret_cast<const char*>(&value), sizeof value);
}

void copy_name(char (&field)[16], std::string_view name) {
  if (name.size() > sizeof field) throw std::runtime_error("name over 16 characters: " + std::string(name));
  std::memcpy(field, name.data(), name.size());  // 16 characters have no terminator
}

class Elf {
 public:
  explicit Elf(Bytes bytes) : bytes_(std::move(bytes)) {
    const auto& file = header();
    if (bytes_.size() < sizeof file || std::memcmp(file.e_ident, ELFMAG, SELFMAG) ||
        file.e_machine != EM_AARCH64)
      throw std::runtime_error("not an AArch64 ELF file");
    sections = {at<Elf64_Shdr>(file.e_shoff), at<Elf64_Shdr>(file.e_shoff) + file.e_shnum};
  }
  const Elf64_Ehdr& header() const { return *at<Elf64_Ehdr>(0); }
  std::string_view name(const Elf64_Shdr& section) const {
    return text(sections[header().e_shstrndx], section.sh_name);
  }
  std::string_view text(const Elf64_Shdr& strings, std::size_t offset) const {
    return at<char>(strings.sh_offset + offset);
  }
  std::string_view content(const Elf64_Shdr& section) const {
    return section.sh_type == SHT_NOBITS
               ? ""
               : std::string_view(bytes_).substr(section.sh_offset, section.sh_size);
  }
  template <typename T>
  const T* at(std::size_t offset) const {
    return reinterpret_cast<const T*>(bytes_.data() + offset);
  }

  std::vector<Elf64_Shdr> sections;

 private:
  Bytes bytes_;
};

struct Segment {
  macho::Segment command{};
  std::vector<macho::Section> sections;
  Bytes content;
};

class Converter {
 public:
  explicit Converter(const Elf& elf) : elf_(elf), ordinals_(elf.sections.size()) {
    for (std::size_t i = 0; i < elf.sections.size(); ++i) add_section(i);
    for (const auto& section : elf.sections)
      if (section.sh_type == SHT_SYMTAB) add_symbols(section);
  }
  Bytes image();

 private:
  void add_section(std::size_t index);
  void add_symbols(const Elf64_Shdr& table);
  macho::Uuid uuid() const;

  const Elf& elf_;
  std::vector<std::uint8_t> ordinals_;  // Mach-O number of each ELF section
  std::uint8_t section_count_ = 0;
  std::vector<Segment> segments_;
  Bytes symbols_, strings_{'\0'};
  std::uint64_t information_block_ = 0;
};

void Converter::add_section(std::size_t index) {
  const auto& from = elf_.sections[index];
  const auto full_name = elf_.name(from);
  const auto comma = full_name.find(',');
  if (from.sh_flags & SHF_TLS) return;
  if (comma == full_name.npos && from.sh_flags & SHF_ALLOC && from.sh_size)
    throw std::runtime_error("the linker script does not place " + std::string(full_name));
  if (comma == full_name.npos || from.sh_size == 0) return;
  const auto segment_name = full_name.substr(0, comma), name = full_name.substr(comma + 1);

  if (segments_.empty() || segments_.back().command.name != segment_name) {
    auto& command = segments_.emplace_back().command;
    copy_name(command.name, segment_name);
    command.address = from.sh_addr;
    command.max_protection = command.protection = from.sh_flags & SHF_EXECINSTR ? 5 : 3;
  }
  auto& segment = segments_.back();
  macho::Section section{.address = from.sh_addr, .size = from.sh_size};
  copy_name(section.name, name);
  copy_name(section.segment, segment_name);
  section.alignment_log2 = std::countr_zero(std::max<std::uint64_t>(from.sh_addralign, 1));
  section.flags = from.sh_type == SHT_NOBITS      ? macho::SectionFlag::zero_fill
                  : from.sh_flags & SHF_EXECINSTR ? macho::instructions
                  : name == "__mod_init_func"     ? macho::constructors
                                                  : 0u;
  const auto offset = from.sh_addr - segment.command.address;
  if (from.sh_type != SHT_NOBITS) {
    if (!segment.sections.empty() && segment.sections.back().flags == macho::zero_fill)
      throw std::runtime_error("content after a zero-fill section: " + std::string(full_name));
    segment.content.resize(offset);
    segment.content += elf_.content(from);
    section.file_offset = offset;  // becomes the file's when the segment is placed
  }
  segment.command.size = round_up(offset + from.sh_size);
  segment.sections.push_back(section);
  ordinals_[index] = ++section_count_;
}

void Converter::add_symbols(const Elf64_Shdr& table) {
  const auto* symbol = elf_.at<Elf64_Sym>(table.sh_offset);
  for (const auto* end = symbol + table.sh_size / sizeof *symbol; symbol != end; ++symbol) {
    const auto name = elf_.text(elf_.sections[table.sh_link], symbol->st_name);
    const bool absolute = symbol->st_shndx == SHN_ABS;
    const auto kind = ELF64_ST_TYPE(symbol->st_info);
    if (name.empty() || name[0] == '$' || kind == STT_FILE || kind == STT_TLS) continue;
    if (!absolute && (symbol->st_shndx >= ordinals_.size() || !ordinals_[symbol->st_shndx])) continue;
    if (name == "_UUID") information_block_ = symbol->st_value;
    const int scope = ELF64_ST_BIND(symbol->st_info) == STB_LOCAL ? 0 : macho::external;
    append(symbols_, macho::Symbol{.name = static_cast<std::uint32_t>(strings_.size()),
                                   .type = static_cast<std::uint8_t>(
                                       scope | (absolute ? macho::absolute : macho::in_section)),
                                   .section = absolute ? std::uint8_t{0} : ordinals_[symbol->st_shndx],
                                   .value = symbol->st_value});
    strings_.append(name).push_back('\0');
  }
}

// The linker's --build-id=md5: 16 bytes behind the note's 16-byte header.
macho::Uuid Converter::uuid() const {
  for (const auto& section : elf_.sections)
    if (elf_.name(section) == ".note.gnu.build-id" && section.sh_size == 32) {
      macho::Uuid uuid{};
      std::memcpy(uuid.bytes, elf_.content(section).data() + 16, 16);
      uuid.bytes[6] = (uuid.bytes[6] & 0x0F) | 0x30;  // version 3: a digest
      uuid.bytes[8] = (uuid.bytes[8] & 0x3F) | 0x80;
      return uuid;
    }
  throw std::runtime_error("link with --build-id=md5");
}

Bytes Converter::image() {
  const auto uuid = this->uuid();
  std::uint64_t end = page;  // header and commands come first
  for (auto& [command, sections, content] : segments_) {
    if (const auto at = information_block_ + 16 - command.address; at + 16 <= content.size())
      std::memcpy(content.data() + at, uuid.bytes, 16);
    command.command_size = sizeof command + sections.size() * sizeof(macho::Section);
    command.section_count = sections.size();
    command.file_offset = end;
    command.file_size = content.size();
    for (auto& section : sections)
      if (section.flags != macho::zero_fill) section.file_offset += end;
    end = round_up(end + content.size());
  }
  Bytes commands;
  for (const auto& [command, sections, content] : segments_) {
    append(commands, command);
    for (const auto& section : sections) append(commands, section);
  }
  append(commands, macho::SymbolTable{
                       .symbols = static_cast<std::uint32_t>(end),
                       .symbol_count = static_cast<std::uint32_t>(symbols_.size() / sizeof(macho::Symbol)),
                       .strings = static_cast<std::uint32_t>(end + symbols_.size()),
                       .strings_size = static_cast<std::uint32_t>(strings_.size())});
  append(commands, uuid);
  append(commands, macho::Thread{.pc = elf_.header().e_entry});

  Bytes file;
  append(file, macho::Header{.command_count = static_cast<std::uint32_t>(segments_.size() + 3),
                             .commands_size = static_cast<std::uint32_t>(commands.size())});
  file += commands;
  if (file.size() > page) throw std::runtime_error("too many sections");
  for (const auto& segment : segments_) {
    file.resize(segment.command.file_offset);
    file += segment.content;
  }
  file.resize(end);
  return file + symbols_ + strings_;
}
}  // namespace

int main(int count, char** arguments) try {
  if (count != 3) throw std::runtime_error("use: make_image ELF-FILE MACH-O-FILE");
  std::ifstream in(arguments[1], std::ios::binary);
  const Elf elf(Bytes(std::istreambuf_iterator<char>(in), {}));
  std::ofstream out(arguments[2], std::ios::binary);
  out << Converter(elf).image();
  return out.flush() ? 0 : 1;
} catch (const std::exception& problem) {
  std::cerr << "make_image: " << problem.what() << '\n';
  return 1;
}
