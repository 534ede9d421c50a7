// The host's access to the settings of the last colour block (prc.h) and to the panel's own curves.
#include <algorithm>

#include "display/blocks/colour/prc.h"
#include "display/library/log.h"

namespace GXV {

GXVStatus UPBlock_PRC_v2::check(u32 version, const char* operation) const {
  if (is_normal_mode_) {
    log_error("PRC can't be touched by AP in normal mode\n");
    return GXV_ERROR;
  }
  if (version == kPrcVersion) return GXV_OK;
  log_error("GXV::%s -- PRC version mismatch (got %d, expected %d)\n", operation, version, kPrcVersion);
  return GXV_INVALID;
}

// Checks the indices with which the host selects a table. If the first index is not 0, the indices are {any, set,
// polarity} and select panel curves (polarity_luts.h). If it is 0, there are five indices, which stand for a table of
// the display's own processor. Such requests are always refused.
GXVStatus UPBlock_PRC_v2::check(BlockParameters indices, const char* operation) const {
  const u32 count = static_cast<u32>(indices.size()), expected = indices[0] ? 3 : 5;
  if (count != expected) {
    log_error("GXV PRC %s: wrong index count: %u\n", operation, count);
    return GXV_INVALID;
  }
  if (indices[0] == 0) {
    if (indices[4] < 2) return GXV_UNSUPPORTED;
    log_error("GXV PRC %s: wrong indices: %lu %lu %lu %lu\n", operation, indices[1], indices[2], indices[3],
              indices[4]);
    return GXV_INVALID;
  }
  if (indices[1] < PolarityLuts::kSetCount && indices[2] < PolarityLuts::kPolarityCount)
    return pipe.is_lcd ? GXV_NOT_READY : GXV_OK;
  log_error("GXV PRC %s: wrong indices: %lu %lu\n", operation, indices[1], indices[2]);
  return GXV_INVALID;
}

GXVStatus UPBlock_PRC_v2::get_LUTs(PrcCurves& record, BlockParameters indices) {
  if (const GXVStatus status = check(indices, __func__); status != GXV_OK) return status;
  if (const GXVStatus status = check(kPrcVersion, __func__); status != GXV_OK) return status;
  record.version = kPrcVersion;
  polarity_luts_.get(indices[1], indices[2], record.curves);
  return GXV_OK;
}

GXVStatus UPBlock_PRC_v2::set_LUTs(const PrcCurves& record, BlockParameters indices) {
  if (const GXVStatus status = check(indices, __func__); status != GXV_OK) return status;
  if (const GXVStatus status = check(record.version, __func__); status != GXV_OK) return status;
  polarity_luts_.set(indices[1], indices[2], record.curves);
  request_rewrite();
  pipe.request_kpe();
  return GXV_OK;
}

GXVStatus UPBlock_PRC_v2::get_config(PrcSettings& record) {
  if (const GXVStatus status = check(kPrcVersion, __func__); status != GXV_OK) return status;
  record.version = kPrcVersion;
  record.parts |= PrcSettings::kAll;
  record.mode = static_cast<u8>((record.mode & ~3u) | (control_.word & 3));
  for (u32 i = 0; i < polarity_pattern_.size(); ++i)
    for (u32 channel = 0; channel < 3; ++channel)
      record.polarity_pattern[i][channel] = polarity_pattern_[i] >> channel & 1;
  record.a = static_cast<u16>(pair_.a);
  record.b = static_cast<u16>(pair_.b);
  for (u32 i = 0; i < 3; ++i) record.selectors[i] = selectors_.word >> 2 * i & 3;
  record.value = register_7c118_.word;
  record.h = register_7c11c_.h;
  record.g = register_7c11c_.g;
  if (table_x_) std::ranges::copy_n(table_x_->begin(), std::size(record.x), record.x);
  if (table_y_) std::ranges::transform(*table_y_, record.y, [](u32 word) { return static_cast<u8>(word); });
  return GXV_OK;
}

GXVStatus UPBlock_PRC_v2::set_config(const PrcSettings& record) {
  if (const GXVStatus status = check(record.version, __func__); status != GXV_OK) return status;
  if (record.parts & PrcSettings::kMode) {
    read_back_tables();  // only works while the block is enabled
    control_.word = record.mode & 3;
  }
  if (record.parts & PrcSettings::kPolarityPattern) {
    for (u32 i = 0; i < polarity_pattern_.size(); ++i) {
      const auto& [red, green, blue] = record.polarity_pattern[i];
      polarity_pattern_[i] = (red & 1u) | (green & 1u) << 1 | (blue & 1u) << 2;
    }
    pair_.a = record.a;
    pair_.b = record.b;
  }
  if (record.parts & PrcSettings::kSelectors) {
    selectors_.first = record.selectors[0];
    selectors_.second = record.selectors[1];
    selectors_.third = record.selectors[2];
  }
  if (record.parts & PrcSettings::kUnknownRegister7C118) register_7c118_.word = record.value & 0xFF;
  if (record.parts & PrcSettings::kUnknownRegister7C11C) {
    register_7c11c_.h = record.h;
    register_7c11c_.g = record.g;
  }
  if (record.parts & PrcSettings::kTableX)
    std::ranges::copy(record.x, (table_x_ ? *table_x_ : table_x_.emplace()).begin());
  if (record.parts & PrcSettings::kTableY)
    std::ranges::copy(record.y, (table_y_ ? *table_y_ : table_y_.emplace()).begin());
  needs_whole_panel_ = true;
  request_rewrite();
  pipe.request_kpe();
  return GXV_OK;
}

}  // namespace GXV
