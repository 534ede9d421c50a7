#include "tools/run_image/formats/png.h"

#include <png.h>

#include <stdexcept>
#include <vector>

void write_png(const std::filesystem::path& file, const soc::Picture& picture) {
  std::vector<u8> pixels;
  for (u32 y = 0; y < picture.height; ++y)
    for (u32 x = 0; x < picture.width; ++x)
      for (const u32 shift : {16, 8, 0}) pixels.push_back(static_cast<u8>(picture.at(x, y) >> shift));
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = picture.width;
  image.height = picture.height;
  image.format = PNG_FORMAT_RGB;
  if (!png_image_write_to_file(&image, file.c_str(), 0, pixels.data(), 0, nullptr))
    throw std::runtime_error(file.string() + " cannot be written: " + image.message);
}
