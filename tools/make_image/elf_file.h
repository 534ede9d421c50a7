// A linked ELF file for the images' processor.
#pragma once
#include <elf.h>

#include <filesystem>
#include <span>
#include <string>
#include <string_view>

class ElfFile {
 public:
  explicit ElfFile(const std::filesystem::path& path);

  Elf64_Addr entry() const { return header().e_entry; }
  std::span<const Elf64_Shdr> sections() const;
  std::string_view name(const Elf64_Shdr& section) const;
  std::string_view content(const Elf64_Shdr& section) const;  // empty for a zero-fill section

  std::span<const Elf64_Sym> symbols() const;
  std::string_view name(const Elf64_Sym& symbol) const;

 private:
  const Elf64_Ehdr& header() const { return *reinterpret_cast<const Elf64_Ehdr*>(bytes_.data()); }
  const Elf64_Shdr* symbol_table() const;
  std::string_view text(const Elf64_Shdr& strings, std::size_t offset) const;

  std::string bytes_;
};
