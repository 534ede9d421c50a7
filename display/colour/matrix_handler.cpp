#include "display/colour/matrix_handler.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "display/library/log.h"

namespace GXV {
namespace {
constexpr u32 kFullMatrixStrength = 0x1'0000;

constexpr s64 scale_by_strength(s64 value,
                                u32 strength) {  // rounded to the nearest value, halves away from 0
  const __int128 product = static_cast<__int128>(value) * strength;
  return static_cast<s64>((product + (product < 0 ? -0x8000 : 0x8000)) / 0x1'0000);
}
}  // namespace

void MatrixHandler::notify() {
  for (Listener* const each : listeners_) each->matrix_changed(index_);
}

bool MatrixHandler::is_active() const {
  return is_held_ || (is_enabled_ && (is_set_ || strength_ != kFullMatrixStrength));
}

void MatrixHandler::set_enabled(bool on) {
  if (std::exchange(is_enabled_, on) != on) notify();
}

void MatrixHandler::set(const MatrixRecord& matrix) {
  matrix_ = matrix;
  is_set_ = true;
  notify();
}

void MatrixHandler::set_strength(u32 strength) {
  strength_ = std::min(strength, kFullMatrixStrength);
  notify();
}

MatrixRecord MatrixHandler::get() const {
  MatrixRecord matrix = matrix_;
  if (!is_set_) {
    matrix = {};
    for (const u32 diagonal : {3, 7, 11}) matrix[diagonal] = s64{strength_} << 16;
  } else if (strength_ != kFullMatrixStrength) {
    for (u32 i = 3; i < 12; ++i) matrix[i] = scale_by_strength(matrix[i], strength_);
  }
  return matrix;
}

void MatrixHandler::hold(bool on) {
  if (on == is_held_) return;
  is_held_ = on;
  if (on) {
    saved_ = matrix_;
    was_set_ = is_set_;
  } else {
    matrix_ = saved_;
    is_set_ = was_set_;
    notify();
  }
}

bool MatrixHandler::load_calibration(std::span<const u8> data) {
  if (data.empty()) return false;
  std::array<u32, 10> words{};
  constexpr u32 kVersion = 1, kSwappedVersion = 0x0100'0000;
  const bool has_length = data.size() == sizeof words;
  if (has_length) std::memcpy(words.data(), data.data(), sizeof words);
  if (words[0] == kSwappedVersion)
    std::ranges::transform(words, words.begin(), [](u32 word) { return __builtin_bswap32(word); });
  if (words[0] != kVersion) {
    constexpr const char* kName =
        "static bool GXV::MatrixHandler::init(UnifiedPipeline *, GXV::MatrixHandler *, bool)";
    if (has_length) log_error("%s: version mismatch: %d != 1\n", kName, __builtin_bswap32(words[0]));
    log_error("%s: Using default primary matrix\n", kName);
    is_set_ = false;
    notify();
    return false;
  }
  MatrixRecord matrix{};
  for (u32 i = 0; i < 9; ++i) matrix[3 + i] = s64{static_cast<s32>(words[1 + i])} << 16;
  set(matrix);
  return true;
}

}  // namespace GXV
