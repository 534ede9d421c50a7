// needs: images/minimal
#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <filesystem>

#include "host/image/image.h"
#include "host/text.h"

namespace {
std::string all_images(const std::string& ending = "") {
  std::string images;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(host::image_path("")))
    if (entry.is_regular_file() && entry.path().extension().empty())
      images += " '" + entry.path().string() + ending + "'";
  return images;
}

std::string output_of(const std::string& command) {
  std::string output;
  std::array<char, 4096> part;
  FILE* pipe = popen(command.c_str(), "r");
  while (const auto size = fread(part.data(), 1, part.size(), pipe)) output.append(part.data(), size);
  if (pclose(pipe) != 0) output += "\nfailed: " + command;
  return output;
}

TEST(ImageFormat, IsReadByIndependentTools) {
  for (const std::string tool : {"llvm-objdump --macho --all-headers", "llvm-readobj --all", "llvm-nm"})
    EXPECT_EQ(output_of(tool + all_images() + " 2>&1 >/dev/null"), "");
}

// The UUID is a digest of the whole program including its debugging information. Paths in there are relative: the build
// folder is replaced by a dot.
TEST(ImageFormat, DoesNotDependOnTheBuildFolder) {
  const auto images = std::filesystem::path(host::image_path(""));
  const auto folder = images.parent_path().parent_path().parent_path().string();
  const std::string paths = "'(?<!\\.)\\Q" + folder + "\\E/'";
  EXPECT_EQ(output_of("LC_ALL=C grep -lP " + paths + all_images(".elf") + " 2>&1 || true"), "");
}

TEST(ImageFormat, PlacesOverlaysOutsideTheMainMemory) {
  const host::Image image("tests/images/overlay");
  const auto& code = image.segment("__ETEXT");
  const auto& data = image.segment("__EDATA");
  EXPECT_EQ(code.address, 0x1000'0000u);
  EXPECT_EQ(data.address, 0x1010'0000u);
  EXPECT_EQ(data.content[0], std::byte{8});
  EXPECT_LT(image.memory_size(), 0x1000'0000u);
  EXPECT_NE(image.symbols.function_at(code.address).find("overlay_function"), std::string::npos);

  const auto& texts = image.segment("__OS_LOG");
  EXPECT_STREQ(reinterpret_cast<const char*>(texts.content.data()), "only the host sees this");

  std::vector<std::byte> memory(image.memory_size());
  image.copy_to(memory);
  const auto numbers = image.symbols.address("__start__numbers").value();
  EXPECT_EQ(image.symbols.address("__stop__numbers").value() - numbers, 12u);
  EXPECT_EQ(memory[numbers], std::byte{1});
  EXPECT_EQ(memory[numbers + 8], std::byte{2});
}

TEST(ImageFormat, StoresTaggedSettingsInTheRequiredOrder) {
  host::Image image("tests/images/patches");
  std::string tags;
  for (const auto& [tag, value] : image.patches().all()) tags += host::unpack_characters(tag, 4);
  EXPECT_EQ(tags,
            "STKG"
            "2ND_"
            "SLIDCSSSv8FqDSRLDSVSDSCLKQSZPTPBIGNTSNeoPTVBT1PsWvxBWvxSKrzBPTPSDSZSDSZLTUNSTUNZKQTOMcRACpAdWrAd"
            "IOBAIOSZ"
            "BETW"
            "SOC_SOCR"
            "LAST");
  EXPECT_EQ(image.patches().number('SLID'), 0x1000u);
  EXPECT_EQ(image.patches().number('SOCR'), 0xFFFF'FFFFu);
  EXPECT_EQ(image.patches().number('2ND_'), 2u);
}
}  // namespace
