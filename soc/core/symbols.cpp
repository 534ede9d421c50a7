#include "soc/core/symbols.h"

#include <elf.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <vector>

#include "soc/core/hex.h"

namespace soc {
namespace {

// Bounded access to a file's structures.
class Reader {
 public:
  explicit Reader(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    bytes_.assign(std::istreambuf_iterator<char>(file), {});
  }

  template <typename T>
  T get(u64 offset) const {
    T value;
    if (offset > bytes_.size() || sizeof value > bytes_.size() - offset)
      throw std::runtime_error("not a whole ELF file");
    std::memcpy(&value, bytes_.data() + offset, sizeof value);
    return value;
  }
  std::string text(u64 offset) const {
    const auto start = bytes_.begin() + static_cast<std::ptrdiff_t>(std::min<u64>(offset, bytes_.size()));
    return {start, std::find(start, bytes_.end(), '\0')};
  }

 private:
  std::vector<char> bytes_;
};

}  // namespace

Symbols::Symbols(const std::filesystem::path& elf_file, u64 slide) : slide_(slide) {
  const Reader file(elf_file);
  const auto header = file.get<Elf64_Ehdr>(0);
  const auto section = [&](u64 index) {
    return file.get<Elf64_Shdr>(header.e_shoff + index * sizeof(Elf64_Shdr));
  };
  for (u64 i = 0; i < header.e_shnum; ++i) {
    const Elf64_Shdr table = section(i);
    if (table.sh_type != SHT_SYMTAB) continue;
    const u64 names = section(table.sh_link).sh_offset;
    for (u64 at = 0; at < table.sh_size; at += sizeof(Elf64_Sym)) {
      const auto symbol = file.get<Elf64_Sym>(table.sh_offset + at);
      if (ELF64_ST_TYPE(symbol.st_info) == STT_FUNC)
        functions_[symbol.st_value] = {symbol.st_size, file.text(names + symbol.st_name)};
    }
  }
}

std::string Symbols::operator()(u64 address) const {
  auto next = functions_.upper_bound(address - slide_);
  if (next == functions_.begin()) return {};
  const auto& [start, function] = *--next;
  const u64 offset = address - slide_ - start;
  return offset < std::max<u64>(function.size, 1) ? function.name + "+" + hex(offset) : "";
}

}  // namespace soc
