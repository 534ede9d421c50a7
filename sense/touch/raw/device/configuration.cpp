#include "sense/touch/raw/device/configuration.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "kernel/crash.h"
#include "sense/platform/interfaces/host_transfer.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/raw/device/controller_mode.h"
#include "sense/touch/raw/device/state.h"

u32 tulvo_cfg_status = 0x0001'F00F;

namespace {
enum Type : u32 {
  kDeviceName,
  kGainCalibration,
  kMtGpCalibration,  // the host's "cal-MtGP" and "cal-MtNP", which are only stored
  kMtNpCalibration,
  kMapCalibration,
  kModelMatrixK,
  kModelMatrixB,
  kModelMatrixH,
  kModelMatrixM,
  kDriftTable,
  kResponseTable,
  kExtendedResponseTable,
  kCoverCalibration
};

constexpr u32 kGainCalibrationSize = 592, kGainCalibrationLongFormSize = 5024, kCalibrationsSize = 5024,
              kCoverCalibrationSize = 16;
alignas(64) u8 calibrations[kCalibrationsSize], cover_calibration[kCoverCalibrationSize];
constinit bool has_calibration_map;

struct TableLocation {
  u8* bytes;
  u32 size;
};
template <typename T>
TableLocation location_of(T& table) {
  return {reinterpret_cast<u8*>(&table), sizeof table};
}

// Returns where a table is stored. The gain calibration has a short and a long form. The long form, which is only read
// from the host's memory, fills the whole array and thereby overwrites the other calibrations.
std::optional<TableLocation> table_location(u32 type, bool from_memory) {
  constexpr u32 kPointSize = 784, kMapSize = 928;
  TouchModelMatrices& matrices = touch_state.matrices;
  TouchParameters& parameters = touch_state.parameters;
  switch (type) {
    case kGainCalibration:
      return TableLocation{calibrations, from_memory ? kGainCalibrationLongFormSize : kGainCalibrationSize};
    case kMtGpCalibration: return TableLocation{calibrations + kGainCalibrationSize, kPointSize};
    case kMtNpCalibration: return TableLocation{calibrations + kGainCalibrationSize + kPointSize, kPointSize};
    case kMapCalibration:
      return TableLocation{calibrations + kGainCalibrationSize + 2 * kPointSize, kMapSize};
    case kModelMatrixK: return location_of(matrices.k);
    case kModelMatrixB: return location_of(matrices.b);
    case kModelMatrixH: return location_of(matrices.h);
    case kModelMatrixM: return location_of(matrices.m);
    case kDriftTable: return location_of(parameters.drift);
    case kResponseTable: return location_of(parameters.response);
    case kExtendedResponseTable: return location_of(parameters.extended_response);
    case kCoverCalibration: return location_of(cover_calibration);
    default: return std::nullopt;
  }
}

u16 u16_at(const u8* bytes, u32 index) {
  u16 value;
  std::memcpy(&value, bytes + index * sizeof value, sizeof value);
  return value;
}
u32 u32_at(const u8* bytes, u32 index) {
  u32 value;
  std::memcpy(&value, bytes + index * sizeof value, sizeof value);
  return value;
}

void tulvo_cal_map_build(const u8* values) {
  for (u32 i = 0; i < kMaxNodes; ++i)
    touch_state.parameters.calibration_map[i] = static_cast<s16>(u16_at(values, i)) / 32768.0f;
  has_calibration_map = true;
  touch_state.images.set_noise_pattern(common_mode_pattern(touch_state.grid.rows));
}

void tulvo_cal_mtcl_apply(const u8* record) {
  TouchParameters& parameters = touch_state.parameters;
  std::memcpy(parameters.reference_gains, record + 12, sizeof parameters.reference_gains);
  std::memcpy(parameters.force_gains, record + 108, sizeof parameters.force_gains);
  std::memcpy(parameters.position_gains, record + 204, sizeof parameters.position_gains);
  std::memcpy(parameters.area7, record + 300, sizeof parameters.area7);
  std::memcpy(parameters.area2, record + 396, sizeof parameters.area2);
}

void tulvo_cal_mtcl_dma_apply(const u8* record) {
  constexpr u32 kAreas = 4442, kArea = 96, kMap = 3434;
  TouchParameters& parameters = touch_state.parameters;
  const std::span<u16> areas[] = {parameters.reference_gains, parameters.position_gains,
                                  parameters.force_gains, parameters.area7, parameters.area2};
  for (u32 i = 0; const std::span<u16> area : areas) {
    for (u32 j = 0; j < area.size(); ++j)
      area[j] = static_cast<u16>(u16_at(record + kAreas + i * kArea, j) << 1);
    ++i;
  }
  tulvo_cal_map_build(record + kMap);
}

void tulvo_cal_mtdx_apply(const u8* record) { tulvo_cal_map_build(record + 12); }

void tulvo_cal_cgmt_apply(const u8* record) {
  TouchParameters& parameters = touch_state.parameters;
  const u8 cover = static_cast<u8>(u32_at(record, 3));
  if (parameters.cover == TouchParameters::unknown_cover && cover <= TouchParameters::glass)
    parameters.cover = static_cast<TouchParameters::Cover>(cover);
}

// A calibration that has a header and a checksum.
struct CheckedCalibration {
  u16 id, first_version, last_version;
  u32 nibble;
  void (*apply)(const u8* record);
};
const CheckedCalibration* find_checked_calibration(u32 type, bool from_memory) {
  static constexpr CheckedCalibration kShort{0x141E, 1, 3, 0, tulvo_cal_mtcl_apply},
      kLong{0x141E, 1, 3, 0, tulvo_cal_mtcl_dma_apply}, kMap{0x41D4, 1, 1, 3, tulvo_cal_mtdx_apply};
  if (type == kGainCalibration) return from_memory ? &kLong : &kShort;
  return type == kMapCalibration ? &kMap : nullptr;
}

u32 check(const CheckedCalibration& calibration, const TableLocation& record) {
  enum Fault : u32 { kWrongId = 1, kUnsupportedVersion = 2, kBadChecksum = 4, kRejected = 8 };
  const u16 id = u16_at(record.bytes, 0), version = u16_at(record.bytes, 1);
  u32 faults =
      version < calibration.first_version || version > calibration.last_version ? kUnsupportedVersion : 0u;
  u32 sum = 0;
  for (u32 i = 0; i < record.size / sizeof(u32); ++i) sum += u32_at(record.bytes, i);
  faults |= (id != calibration.id ? kWrongId : 0u) | (sum != ~u32{0} ? kBadChecksum : 0u);
  if (faults) return faults | kRejected;
  calibration.apply(record.bytes);
  return 0;
}

void set_calibration_status(u32 nibble, u32 status) {
  tulvo_cfg_status = (tulvo_cfg_status & ~(0xFu << 4 * nibble)) | status << 4 * nibble;
  touch_state.images.statistics.configuration = tulvo_cfg_status;
}

void apply_configuration_table(u32 type, bool from_memory, const TableLocation& record) {
  constexpr u32 kNoCover = 1 << 16;
  if (const CheckedCalibration* const calibration = find_checked_calibration(type, from_memory)) {
    set_calibration_status(calibration->nibble, check(*calibration, record));
  } else if (type == kMtGpCalibration || type == kMtNpCalibration) {
    set_calibration_status(type - 1, 0);
  } else if (type == kCoverCalibration) {
    const bool is_valid = u32_at(record.bytes, 0) == 1;
    tulvo_cfg_status = is_valid ? tulvo_cfg_status & ~kNoCover : tulvo_cfg_status | kNoCover;
    if (is_valid) tulvo_cal_cgmt_apply(record.bytes);
  }
}

void set_product(u32 product) {
  constexpr u32 kProducts[] = {0x0002'0000, 0x0002'0100, 0x0003'0000, 0x0003'0100, 0x0004'0000,
                               0x0004'0100, 0x0005'0000, 0x0005'0100, 0x0006'0000, 0x0006'0100};
  if (std::ranges::find(kProducts, product & ~1u) == std::end(kProducts))
    KSQ_abort("tulvo_descriptor: product size undfined");
  auto& size = touch_state.parameters.size;
  if (size == TouchParameters::unknown_size)
    size = product & 1 ? TouchParameters::large : TouchParameters::small;
}

struct TableSelector {
  enum Flags : u32 { kObrelCover = 1 << 11, kLargeGlass = 1 << 12, kProductSpecific = 1 << 13 };

  u16 value;

  u32 type() const { return value & 0x7FF; }
  bool matches_product() const {
    const TouchParameters& parameters = touch_state.parameters;
    const u32 product = (parameters.cover == TouchParameters::obrel ? kObrelCover : 0u) |
                        (parameters.size == TouchParameters::large ? kLargeGlass : 0u);
    return !(value & kProductSpecific) || (value & (kObrelCover | kLargeGlass)) == product;
  }
};

struct MemoryRange {
  u64 address;  // an address in the host's memory or in the firmware's
  u32 length;

  bool read(bool from_memory, const TableLocation& to) const {
    if (from_memory) return read_host_memory(address, to.bytes, to.size);
    std::memcpy(to.bytes, reinterpret_cast<const void*>(address), to.size);
    return true;
  }
};

u32 tulvo_cfg_apply(u16 code, const MemoryRange& value, bool from_memory) {
  const TableSelector chosen{code};
  if (!chosen.matches_product()) return kHidBadArgument;
  const LockGuard guard(touch_state_lock);
  if (chosen.type() == kDeviceName) {
    set_product(from_memory || value.length < sizeof(u32)
                    ? 0
                    : u32_at(reinterpret_cast<const u8*>(value.address), 0));
    return kHidDone;
  }
  const auto target = table_location(chosen.type(), from_memory);
  if (!target) KSQ_abort("Unknown CFG data received");
  if (value.length != target->size) return kHidBadArgument;
  if (!value.read(from_memory, *target)) return kHidFailed;
  apply_configuration_table(chosen.type(), from_memory, *target);
  return kHidDone;
}
}  // namespace

u32 tulvo_cfg_set(u16 selector, comm_iovec* value) {
  return tulvo_cfg_apply(selector, {reinterpret_cast<u64>(value->bytes), value->length}, false);
}

u32 tulvo_cfg_set_dma(u16 selector, u64 address, u32 length) {
  constexpr u32 kHeader = 4;
  return tulvo_cfg_apply(selector, {address + kHeader, length - kHeader}, true);
}

u32 tulvo_cfg_get_product_size(u16 selector, comm_iovec* value) {
  constexpr u16 kProduct = 0x8000, kVariants = 0x3800;
  if ((selector & ~kVariants) != kProduct) return kHidBadArgument;
  *value = {&touch_state.parameters.size, 1};
  return kHidDone;
}

std::span<const u8> tulvo_param_area(u32 index) {
  const TouchParameters& parameters = touch_state.parameters;
  const auto bytes = [](const auto& area) {
    return std::span(reinterpret_cast<const u8*>(&area), sizeof area);
  };
  switch (index) {
    case kChannelDataMode: return bytes(parameters.area2);
    case kReferenceDataMode: return bytes(parameters.reference_gains);
    case kPositionDataMode: return bytes(parameters.position_gains);
    case kForceDataMode: return bytes(parameters.force_gains);
    case kLastNodeDataMode: return bytes(parameters.area7);
    case kSecondChannelDataMode: return bytes(parameters.area8);
    default: return {};
  }
}

NodeImage common_mode_pattern(s32 rows) {
  static constexpr float kOf8Rows[kMaxNodes] = {
      0.0693f, 0.1462f, 0.1627f, 0.1465f, 0.1288f, 0.0753f, 0.0985f, 0.1328f, 0.1402f, 0.1409f,
      0.1404f, 0.1045f, 0.096f,  0.1358f, 0.1594f, 0.1677f, 0.1535f, 0.1084f, 0.1095f, 0.1518f,
      0.1599f, 0.1515f, 0.14f,   0.1107f, 0.1182f, 0.1666f, 0.1844f, 0.1644f, 0.1459f, 0.1098f,
      0.1096f, 0.1582f, 0.1826f, 0.1646f, 0.1547f, 0.1116f, 0.1302f, 0.1705f, 0.1874f, 0.1861f,
      0.1554f, 0.1364f, 0.0879f, 0.1669f, 0.1929f, 0.1956f, 0.1688f, 0.0789f};
  static constexpr float kOfOthers[kMaxNodes] = {
      0.093f,  0.1571f, 0.1731f, 0.1562f, 0.1607f, 0.1097f, 0.1113f, 0.1437f, 0.157f,  0.1656f,
      0.1532f, 0.1228f, 0.1252f, 0.1445f, 0.1615f, 0.1593f, 0.1449f, 0.1243f, 0.126f,  0.156f,
      0.1751f, 0.1777f, 0.16f,   0.1308f, 0.1339f, 0.1516f, 0.1777f, 0.1871f, 0.1556f, 0.1312f,
      0.1383f, 0.1687f, 0.1801f, 0.19f,   0.1649f, 0.1414f, 0.0916f, 0.1681f, 0.2061f, 0.2125f,
      0.1811f, 0.1091f, 0.0693f, 0.1462f, 0.1627f, 0.1465f, 0.1288f, 0.0753f};
  NodeImage pattern;
  const float* map = rows == 8 ? kOf8Rows : kOfOthers;
  if (has_calibration_map) map = touch_state.parameters.calibration_map;
  std::copy_n(map, kMaxNodes, pattern.begin());
  return pattern;
}
