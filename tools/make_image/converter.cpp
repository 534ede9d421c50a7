#include "tools/make_image/converter.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>

namespace {
constexpr u64 round_up_to_page(u64 value) { return (value + 0xFFF) & ~u64{0xFFF}; }

template <typename T>
void append(std::string& to, const T& record) {
  to.append(reinterpret_cast<const char*>(&record), sizeof record);
}

// A name with 16 characters has no terminator.
void copy_name(char (&field)[16], std::string_view name) {
  if (name.size() > sizeof field) throw std::runtime_error("name over 16 characters: " + std::string(name));
  std::ranges::copy(name, field);
}

// Returns the section that the linker writes for --build-id=md5: a 16-byte header and the digest of the program.
std::string_view build_id(const ElfFile& elf) {
  for (const auto& section : elf.sections())
    if (elf.name(section) == ".note.gnu.build-id" && section.sh_size == 32)
      return elf.content(section).substr(16);
  throw std::runtime_error("the program was not linked with --build-id=md5");
}

u32 section_flags(const Elf64_Shdr& section, std::string_view name) {
  if (section.sh_type == SHT_NOBITS) return macho::S_ZEROFILL;
  if (section.sh_flags & SHF_EXECINSTR) return macho::S_ATTR_CODE;
  return name == "__mod_init_func" ? macho::S_MOD_INIT_FUNC_POINTERS : macho::S_REGULAR;
}
}  // namespace

ImageConverter::ImageConverter(const ElfFile& elf) : elf_(elf) {
  for (const auto& section : elf.sections()) add_section(section);
  for (const auto& symbol : elf.symbols()) add_symbol(symbol);
  write_uuid();
}

void ImageConverter::add_section(const Elf64_Shdr& from) {
  ordinals_.push_back(0);
  const auto full_name = elf_.name(from);
  if (from.sh_flags & SHF_TLS) return;
  const auto comma = full_name.find(',');
  if (comma == full_name.npos) {
    if (from.sh_flags & SHF_ALLOC)
      throw std::runtime_error("no segment for section " + std::string(full_name));
    return;
  }

  auto& segment = segment_for(from, full_name.substr(0, comma));
  macho::section_64 section;
  const auto name = full_name.substr(comma + 1);
  copy_name(section.sectname, name);
  copy_name(section.segname, full_name.substr(0, comma));
  section.addr = from.sh_addr;
  section.size = from.sh_size;
  section.align = std::countr_zero(std::max<u64>(from.sh_addralign, 1));
  section.flags = section_flags(from, name);

  const auto offset = from.sh_addr - segment.command.vmaddr;
  if (section.flags != macho::S_ZEROFILL) {
    if (!segment.sections.empty() && segment.sections.back().flags == macho::S_ZEROFILL)
      throw std::runtime_error("content behind a zero-fill section: " + std::string(full_name));
    segment.content.resize(offset);
    segment.content += elf_.content(from);
    section.offset = offset;  // relative to the segment, until the segment's place in the file is known
  }
  segment.command.vmsize = round_up_to_page(offset + from.sh_size);
  segment.sections.push_back(section);
  ordinals_.back() = ++section_count_;
}

ImageConverter::Segment& ImageConverter::segment_for(const Elf64_Shdr& from, std::string_view name) {
  macho::segment_command_64 command;
  copy_name(command.segname, name);
  if (segments_.empty() ||
      std::memcmp(segments_.back().command.segname, command.segname, sizeof command.segname)) {
    command.vmaddr = from.sh_addr;
    // Sections without SHF_ALLOC, such as texts for the host, form a segment without access rights.
    if (from.sh_flags & SHF_ALLOC)
      command.initprot = macho::VM_PROT_READ |
                         (from.sh_flags & SHF_EXECINSTR ? macho::VM_PROT_EXECUTE : macho::VM_PROT_WRITE);
    command.maxprot = command.initprot;
    segments_.push_back({command, {}, {}});
  }
  return segments_.back();
}

void ImageConverter::add_symbol(const Elf64_Sym& from) {
  const auto name = elf_.name(from);
  const auto kind = ELF64_ST_TYPE(from.st_info);
  const bool mapping_symbol = name.starts_with('$');
  if (name.empty() || mapping_symbol || kind == STT_FILE || kind == STT_TLS) return;

  macho::nlist_64 symbol;
  if (from.st_shndx == SHN_ABS) {
    symbol.n_type = macho::N_ABS;
  } else if (from.st_shndx < ordinals_.size() && ordinals_[from.st_shndx]) {
    symbol.n_type = macho::N_SECT;
    symbol.n_sect = ordinals_[from.st_shndx];
  } else {
    return;
  }
  if (ELF64_ST_BIND(from.st_info) != STB_LOCAL) symbol.n_type |= macho::N_EXT;
  symbol.n_strx = strings_.size();
  symbol.n_value = from.st_value;
  append(symbols_, symbol);
  strings_.append(name).push_back('\0');
}

// The image contains its UUID twice: in a load command, and in the information block that the running firmware reads.
void ImageConverter::write_uuid() {
  std::ranges::copy(build_id(elf_), uuid_.uuid);
  uuid_.uuid[6] = (uuid_.uuid[6] & 0x0F) | 0x30;  // version 3: derived from a digest
  uuid_.uuid[8] = (uuid_.uuid[8] & 0x3F) | 0x80;

  constexpr std::size_t offset_in_block = 16;
  const auto all = elf_.symbols();
  const auto block = std::ranges::find(all, "_UUID", [&](const auto& symbol) { return elf_.name(symbol); });
  if (block == all.end()) throw std::runtime_error("the program has no image-information block _UUID");
  for (auto& segment : segments_) {
    const auto place = block->st_value + offset_in_block - segment.command.vmaddr;
    if (place < segment.content.size() && segment.content.size() - place >= sizeof uuid_.uuid)
      std::ranges::copy(uuid_.uuid, segment.content.begin() + place);
  }
}

std::string ImageConverter::image() {
  std::string file;
  const auto header_size = sizeof(macho::mach_header_64) + load_commands(0).size();
  const auto load_commands = this->load_commands(round_up_to_page(header_size));
  append(file, macho::mach_header_64{.ncmds = static_cast<u32>(segments_.size() + 3),
                                     .sizeofcmds = static_cast<u32>(load_commands.size())});
  file += load_commands;
  for (const auto& segment : segments_) {
    file.resize(segment.command.fileoff);
    file += segment.content;
  }
  file.resize(round_up_to_page(file.size()));
  return file + symbols_ + strings_;
}

// Returns the load commands of a file in which the first segment's content begins at `content_start`.
std::string ImageConverter::load_commands(std::size_t content_start) {
  std::string load_commands;
  for (auto& segment : segments_) {
    auto& command = segment.command;
    command.cmdsize = sizeof command + segment.sections.size() * sizeof(macho::section_64);
    command.nsects = segment.sections.size();
    command.fileoff = content_start;
    command.filesize = segment.content.size();
    append(load_commands, command);
    for (auto section : segment.sections) {
      if (section.flags != macho::S_ZEROFILL) section.offset += content_start;
      append(load_commands, section);
    }
    content_start = round_up_to_page(content_start + segment.content.size());
  }
  const auto symbols_end = content_start + symbols_.size();
  append(load_commands,
         macho::symtab_command{.symoff = static_cast<u32>(content_start),
                               .nsyms = static_cast<u32>(symbols_.size() / sizeof(macho::nlist_64)),
                               .stroff = static_cast<u32>(symbols_end),
                               .strsize = static_cast<u32>(strings_.size())});
  append(load_commands, uuid_);
  append(load_commands, macho::arm_thread_command{.pc = elf_.entry()});
  return load_commands;
}
