// make_image ELF-FILE IMAGE: converts a linked program into the image format of the host's loader.
#include <exception>
#include <fstream>
#include <iostream>
#include <stdexcept>

#include "tools/make_image/converter.h"

int main(int count, char** arguments) try {
  if (count != 3) throw std::runtime_error("usage: make_image ELF-FILE IMAGE");
  const ElfFile elf(arguments[1]);
  const auto image = ImageConverter(elf).image();
  std::ofstream file(arguments[2], std::ios::binary);
  if (!file.write(image.data(), image.size()).flush()) throw std::runtime_error("cannot write the image");
} catch (const std::exception& problem) {
  std::cerr << "make_image: " << problem.what() << '\n';
  return 1;
}
