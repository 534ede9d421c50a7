#include "tools/run_image/watch_face.h"

#include <cmath>

#include "host/text.h"

namespace {
using host::Colour;

constexpr u32 kCellWidth = 18, kCellHeight = 36;  // in pixels; a character is about twice as high as wide
constexpr u32 kColumns = 396 / kCellWidth, kRows = 484 / kCellHeight;
constexpr Colour kWhite{1, 1, 1}, kRed{1, 0.2f, 0.3f}, kGreen{0.3f, 0.9f, 0.3f}, kGrey{0.2f, 0.2f, 0.2f},
    kBlack{0, 0, 0};

// A character drawn as five lines of cells.
struct Glyph {
  char character;
  const char* lines[5];
};
constexpr Glyph kGlyphs[] = {
    {'0', {"###", "# #", "# #", "# #", "###"}},           {'1', {" # ", "## ", " # ", " # ", "###"}},
    {'2', {"###", "  #", "###", "#  ", "###"}},           {'3', {"###", "  #", "###", "  #", "###"}},
    {'4', {"# #", "# #", "###", "  #", "  #"}},           {'5', {"###", "#  ", "###", "  #", "###"}},
    {'6', {"###", "#  ", "###", "# #", "###"}},           {'7', {"###", "  #", "  #", "  #", "  #"}},
    {'8', {"###", "# #", "###", "# #", "###"}},           {'9', {"###", "# #", "###", "  #", "###"}},
    {'-', {"   ", "   ", "###", "   ", "   "}},           {':', {" ", "#", " ", "#", " "}},
    {'v', {" # # ", "#####", "#####", " ### ", "  #  "}},  // a heart
};

class CharacterGrid {
 public:
  CharacterGrid() : colours_(kColumns * kRows, kBlack) {}

  Colour& at(u32 column, u32 line) { return colours_[line * kColumns + column]; }

  void write(u32 column, u32 line, std::string_view text, const Colour& colour) {
    for (const char character : text) {
      const auto sign = std::ranges::find(kGlyphs, character, &Glyph::character);
      if (sign == std::end(kGlyphs)) continue;
      const std::string_view top = sign->lines[0];
      for (u32 y = 0; y < std::size(sign->lines); ++y)
        for (u32 x = 0; x < top.size(); ++x)
          if (sign->lines[y][x] == '#') at(column + x, line + y) = colour;
      column += static_cast<u32>(top.size()) + 1;
    }
  }

 private:
  std::vector<Colour> colours_;
};
}  // namespace

host::PixelFunction WatchFace::pixel_function() const {
  CharacterGrid cells;
  cells.write(2, 0, time, kWhite);
  cells.write(2, 6, "v", kRed);
  cells.write(9, 6, pulse ? host::print("%3u", pulse) : "--", kWhite);
  constexpr u32 kLength = kColumns - 4;
  for (u32 i = 0; i < kLength; ++i) cells.at(2 + i, kRows - 1) = i < steps_taken * kLength ? kGreen : kGrey;
  return [cells](u32 x, u32 y) mutable {
    return cells.at(std::min(x / kCellWidth, kColumns - 1), std::min(y / kCellHeight, kRows - 1));
  };
}

std::vector<std::string> WatchFace::picture_as_text(const soc::Picture& panel) {
  constexpr std::string_view kShades = " .:-=+*#%@";
  constexpr u32 kCrown = 3;  // the line at which the crown is drawn
  const std::string edge(kColumns + 2, '-');
  std::vector<std::string> lines{"." + edge + ". "};
  for (u32 line = 0; line < kRows; ++line) {
    std::string text = "| ";
    for (u32 column = 0; column < kColumns; ++column) {
      const u32 pixel = panel.at(column * kCellWidth + kCellWidth / 2, line * kCellHeight + kCellHeight / 2);
      const u32 brightest = std::max({pixel >> 16 & 0xFF, pixel >> 8 & 0xFF, pixel & 0xFF});
      text += kShades[(brightest * (kShades.size() - 1) + 127) / 255];
    }
    lines.push_back(text + (line == kCrown ? " |]" : " | "));
  }
  lines.push_back("'" + edge + "' ");
  return lines;
}
