// Names of code addresses, from the symbol table of an ELF file.
#pragma once
#include <filesystem>
#include <map>
#include <string>

#include "common/types.h"

namespace soc {

class Symbols {
 public:
  // `slide` is how far the firmware runs from where it was linked.
  explicit Symbols(const std::filesystem::path& elf_file, u64 slide = 0);

  std::string operator()(u64 address) const;  // "function+0x10"; empty outside all functions

 private:
  struct Function {
    u64 size;
    std::string name;
  };

  u64 slide_;
  std::map<u64, Function> functions_;
};

}  // namespace soc
