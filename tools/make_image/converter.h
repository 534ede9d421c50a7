// Converts a linked ELF program, whose sections are named "SEGMENT,section", into a preloaded Mach-O image.
#pragma once
#include <array>
#include <string>
#include <vector>

#include "host/image/macho.h"
#include "tools/make_image/elf_file.h"

class ImageConverter {
 public:
  explicit ImageConverter(const ElfFile& elf);
  std::string image();

 private:
  struct Segment {
    macho::segment_command_64 command;
    std::vector<macho::section_64> sections;
    std::string content;
  };

  void add_section(const Elf64_Shdr& from);
  Segment& segment_for(const Elf64_Shdr& from, std::string_view name);
  void add_symbol(const Elf64_Sym& symbol);
  void write_uuid();
  std::string load_commands(std::size_t content_start);

  const ElfFile& elf_;
  std::vector<u8> ordinals_;  // number of each ELF section in the image; 0: omitted
  u8 section_count_ = 0;
  std::vector<Segment> segments_;
  std::string symbols_, strings_{'\0'};
  macho::uuid_command uuid_;
};
