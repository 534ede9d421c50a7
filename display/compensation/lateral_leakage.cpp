#include "display/compensation/lateral_leakage.h"

#include <algorithm>

#include "display/library/log.h"

namespace {
constexpr u32 kStreamTag = 'CLUT';
constexpr u16 kLeakageDataVersion = 1;

u16 read_u16(NestedRecordReader& stream) {
  const u32 low = stream.read_byte();
  return static_cast<u16>(low | u32{stream.read_byte()} << 8);
}
}  // namespace

// Reads the pieces of a curve, whose starts are ascending, and stores them in descending order.
bool LeakageConfiguration::read_curve(NestedRecordReader& descriptor, Curve& curve) {
  constexpr u32 kHighestOrder = 3, kRationalSize = 8;
  double start = 0;
  while (descriptor.remaining()) {
    CurveSegment piece{start, descriptor.read_byte(), {}};
    if (piece.kind == CurveSegment::kPolynomial) {
      const u32 order = descriptor.read_byte();
      if (order > kHighestOrder) {
        log_error("GXV %s: Polynomials not supported with order > %d\n", "init", kHighestOrder);
        return false;
      }
      for (u32 i = 0; i <= order; ++i) piece.parameters.push_back(descriptor.read_rational());
    } else if (piece.kind == CurveSegment::kPower) {
      std::array<double, 5> p;
      for (double& each : p) each = descriptor.read_rational();
      piece.parameters = {p[0], p[3], p[1], p[4], p[2]};
    }
    curve.insert(curve.begin(), std::move(piece));
    const bool has_fragment = descriptor.remaining() && descriptor.remaining() <= kRationalSize;
    if (descriptor.is_exhausted() || has_fragment) {
      log_error("GXV %s: error parsing curve descriptor\n", "init");
      return false;
    }
    if (!descriptor.remaining()) return true;
    if (const double next = descriptor.read_rational(); next > start)
      start = next;
    else
      return false;
  }
  return true;
}

bool LeakageConfiguration::read(std::span<const u8> bytes) {
  NestedRecordReader stream(bytes);
  // Stops at the end of the stream, even if the count is larger.
  const auto read_each = [&](u32 count, auto& to, const auto& read_one) {
    for (u32 i = 0; i < count && !stream.is_exhausted(); ++i) to.push_back(read_one());
  };
  const auto half = [&] { return read_u16(stream); };
  const auto word = [&] { return stream.read_word(); };

  read_each(half(), curve_sets, [&] {
    CurveSet set{.figure = half()};
    const u16 count = half();
    read_each(count, set.values, word);
    read_each(count, set.more_values, half);
    return set;
  });
  const u32 levels = record.level_count, temperatures = record.temperature_count;
  read_each(temperatures * reference + levels - reference, entries, [&] {
    std::array<u16, 6> entry;
    std::ranges::generate(entry, half);
    return entry;
  });
  read_each(half(), grids, [&] {
    std::vector<GridCell> grid;
    read_each(kCellCount, grid, [&] {
      GridCell cell;
      std::ranges::generate(cell.words, word);
      cell.last = half();
      return cell;
    });
    return grid;
  });
  const u16 curve_count = half();
  if (stream.is_exhausted() || grids.empty() || !curve_count) return false;
  for (u32 i = 0; i < curve_count; ++i) {
    const u16 size = half();
    if (size > stream.remaining()) log_error("GXV %s: error parsing curve descriptor\n", "init");
    if (stream.is_exhausted() || size > stream.remaining()) return false;
    NestedRecordReader descriptor(stream, size);
    if (!read_curve(descriptor, curves.emplace_back())) return false;
  }
  return true;
}

void LateralLeakageHandler::did_boot() {
  using Handler = LateralLeakageHandler;
  pipe_.block_data.add<nullptr, &Handler::set_configuration>(35, *this, {},
                                                             {.version = 1,
                                                              .address = offsetof(LeakageRecord, stream),
                                                              .size = offsetof(LeakageRecord, stream_size)});
  pipe_.block_data.add<&Handler::get_status>(36, *this);
}

GXVStatus LateralLeakageHandler::on_property_changed(GXV::RuntimeProperty, bool is_new) {
  if (is_new) select_table_ranges();
  return GXV_OK;
}

GXVStatus LateralLeakageHandler::set_configuration(const LeakageRecord& record, GXV::BlockParameters,
                                                   std::span<u8> stream) {
  constexpr u32 kHeader = 6;
  NestedRecordReader header(stream);
  if (record.version != 1 || stream.size() < kHeader || header.read_word() != kStreamTag ||
      read_u16(header) != kLeakageDataVersion)
    return GXV_INVALID;
  configuration_ = nullptr;
  const u32 levels = record.level_count;
  if (std::max<u32>({levels, record.temperature_count, record.third_count}) > LeakageRecord::kMaxEntries)
    return GXV_INVALID;
  auto configuration = std::make_unique<LeakageConfiguration>();
  configuration->record = record;
  if (!levels || !record.temperature_count) return GXV_ERROR;
  const auto* const found = std::ranges::find_if(record.levels, record.levels + levels - 1,
                                                 [&](s32 level) { return level >= record.reference_level; });
  if (*found != record.reference_level) return GXV_ERROR;
  configuration->reference = static_cast<u32>(found - record.levels) + 1;
  if (!configuration->read(stream.subspan(kHeader))) return GXV_ERROR;
  configuration_ = std::move(configuration);
  select_table_ranges();
  return GXV_OK;
}

void LateralLeakageHandler::select_table_ranges() {
  if (!is_active()) return;
  select_table_range(temperature_);
  select_table_range(brightness_);
}

// Selects the range of a table that contains the current value. Beyond the ends of the table, the first or last range
// is used.
void LateralLeakageHandler::select_table_range(Axis& axis) {
  const LeakageRecord& record = configuration_->record;
  const std::span keys((record.*axis.keys), record.*axis.count);
  LeakageStatus::RangeStatus& figure = axis.figure;
  u32 index = 0;
  while (index + 2 < keys.size() && keys[index + 1] <= figure.last) ++index;
  figure.key = figure.low = keys[index];
  figure.high = keys[std::min<std::size_t>(index + 1, keys.size() - 1)];
  figure.figure = record.tables[axis.table][index];
  const double width = static_cast<double>(figure.high) - figure.low;
  const double position =
      width > 0 ? std::clamp((figure.last - static_cast<double>(figure.low)) / width, 0.0, 1.0) : 0;
  const auto& curves = configuration_->curves;
  const double part = evaluate_curve(axis.table ? curves.back() : curves.front(), position);
  figure.factor = part > 0 ? static_cast<u32>(std::min(part, 1.0) * 65536 + 0.5) : 0;
}

void LateralLeakageHandler::update_axis(Axis& axis, s32 value) {
  if (std::exchange(axis.figure.last, value) != value && is_active()) select_table_range(axis);
}
void LateralLeakageHandler::set_level(u32 nits) { update_axis(brightness_, static_cast<s32>(nits)); }
void LateralLeakageHandler::set_temperature(s32 degrees) { update_axis(temperature_, degrees); }

GXVStatus LateralLeakageHandler::get_status(LeakageStatus& status) {
  const u64 factor = u64{brightness_.figure.factor} * temperature_.figure.factor >> 16;
  status = {.version = 1,
            .is_enabled = is_enabled_,
            .is_configured = configuration_ != nullptr,
            .brightness = brightness_.figure,
            .temperature = temperature_.figure,
            .factor = static_cast<u32>(factor),
            .figure = configuration_ ? configuration_->record.figure : 0};
  return GXV_OK;
}
