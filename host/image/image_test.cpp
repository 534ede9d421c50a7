// needs: host/image/patch_records.cpp images/minimal
#include "host/image/image.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <random>
#include <stdexcept>

#include "host/image/macho.h"
#include "kernel/protocol/image_information.h"

namespace {
std::vector<std::byte> minimal_file() {
  std::ifstream file(host::image_path("minimal"), std::ios::binary);
  const std::string text(std::istreambuf_iterator<char>(file), {});
  const auto bytes = std::as_bytes(std::span(text));
  return {bytes.begin(), bytes.end()};
}

std::vector<std::byte> memory_of(const host::Image& image) {
  std::vector<std::byte> memory(image.memory_size(), std::byte{0xAA});
  image.copy_to(memory);
  return memory;
}

TEST(Image, HasTheMemoryLayoutThatTheFirmwareExpects) {
  host::Image image(minimal_file());
  EXPECT_EQ(image.entry, 0u);
  EXPECT_EQ(image.patches().number('KQSZ'), image.memory_size());
  image.patches().set('SOC_', 0x8301);

  const auto memory = memory_of(image);
  ImageInformation information;
  std::memcpy(&information, &memory[ImageInformation::offset], sizeof information);
  EXPECT_EQ(std::to_array(information.uuid), image.uuid);
  EXPECT_EQ(information.data_link_address, image.segment("__DATA").address);

  const auto soc = image.symbols.address("__ksq_patch_KSQ_soc").value();
  EXPECT_EQ(static_cast<u8>(memory[soc + 8]), 0x01);
  EXPECT_EQ(static_cast<u8>(memory[soc + 9]), 0x83);

  const auto stack = image.symbols.address("__ksq_init_stack").value();
  const auto size = image.symbols.address("__ksq_crt_init_stack_len").value();
  for (u64 i = 0; i < size; ++i) ASSERT_EQ(static_cast<char>(memory[stack + i]), "KSQSTACK"[i % 8]) << i;
  for (u64 i = image.symbols.address("__ksq_heap_start").value(); i < image.memory_size(); ++i)
    ASSERT_EQ(memory[i], std::byte{0});
}

TEST(Image, FindsTheFunctionAtAnAddress) {
  const host::Image image(minimal_file());
  const auto main = image.symbols.address("main").value();
  EXPECT_EQ(image.symbols.function_at(main), "main");
  EXPECT_EQ(image.symbols.function_at(main + 4), "main + 0x4");
  EXPECT_EQ(image.symbols.function_at(0x2'0000'0000), "0x200000000");
}

TEST(Symbols, AreShownAsInTheSource) {
  const struct {
    const char *linked, *name;
  } cases[] = {{"_ZN12_GLOBAL__N_17receiveEPvm", "receive"},
               {"_ZN4RingI4PageLj32EE4pushEPS0_", "Ring::push"},
               {"_ksq_arch_interrupt", "_ksq_arch_interrupt"},
               {"_ZZ4mainENUlvE_clEv", "main::{lambda#1}::operator"}};
  host::Symbols symbols;
  u64 address = 0;
  for (const auto& [linked, name] : cases) {
    symbols.add_function(linked, address += 16);
    EXPECT_EQ(symbols.function_at(address), name);
  }
}

// A damaged file is either refused or read without accesses outside its memory, which the sanitizers would detect.
TEST(Image, SurvivesDamagedFiles) {
  const auto good = minimal_file();
  for (std::size_t size = 0; size < good.size(); size += size < 4096 ? 1 : 509)
    EXPECT_THROW(host::Image({good.begin(), good.begin() + size}), std::runtime_error) << size;

  std::mt19937 random(1);
  int refused = 0;
  const auto commands =
      sizeof(macho::mach_header_64) + reinterpret_cast<const macho::mach_header_64&>(good[0]).sizeofcmds;
  for (int round = 0; round < 400; ++round) {
    auto bad = good;
    for (int i = 0; i < 3; ++i) bad[random() % commands] = static_cast<std::byte>(random());
    try {
      const host::Image image(std::move(bad));
      if (image.memory_size() < 1 << 24) memory_of(image);
    } catch (const std::runtime_error&) {
      ++refused;
    }
  }
  EXPECT_GT(refused, 100);
}
}  // namespace
