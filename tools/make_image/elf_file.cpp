#include "tools/make_image/elf_file.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

ElfFile::ElfFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  bytes_.assign(std::istreambuf_iterator<char>(file), {});
  if (bytes_.size() < sizeof(Elf64_Ehdr) || std::memcmp(header().e_ident, ELFMAG, SELFMAG) ||
      header().e_machine != EM_AARCH64 || header().e_type != ET_EXEC)
    throw std::runtime_error(path.string() + " is not a linked AArch64 program");
}

std::span<const Elf64_Shdr> ElfFile::sections() const {
  return {reinterpret_cast<const Elf64_Shdr*>(bytes_.data() + header().e_shoff), header().e_shnum};
}

std::string_view ElfFile::name(const Elf64_Shdr& section) const {
  return text(sections()[header().e_shstrndx], section.sh_name);
}

std::string_view ElfFile::content(const Elf64_Shdr& section) const {
  if (section.sh_type == SHT_NOBITS) return {};
  return std::string_view(bytes_).substr(section.sh_offset, section.sh_size);
}

std::span<const Elf64_Sym> ElfFile::symbols() const {
  const auto* table = symbol_table();
  if (!table) return {};
  return {reinterpret_cast<const Elf64_Sym*>(bytes_.data() + table->sh_offset),
          table->sh_size / sizeof(Elf64_Sym)};
}

std::string_view ElfFile::name(const Elf64_Sym& symbol) const {
  return text(sections()[symbol_table()->sh_link], symbol.st_name);
}

const Elf64_Shdr* ElfFile::symbol_table() const {
  const auto all = sections();
  const auto found = std::ranges::find(all, Elf64_Word{SHT_SYMTAB}, &Elf64_Shdr::sh_type);
  return found == all.end() ? nullptr : &*found;
}

std::string_view ElfFile::text(const Elf64_Shdr& strings, std::size_t offset) const {
  return bytes_.c_str() + strings.sh_offset + offset;
}
