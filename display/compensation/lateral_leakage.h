// Receives the host's configuration of the compensation for lateral leakage: light of a pixel also reaches its
// neighbours, depending on the brightness and temperature of the panel. The configuration contains tables and curves
// for several levels of brightness and temperature. The host can read which two levels are next to the current
// brightness, and which ones to the current temperature. This pipe has no registers for the compensation, so the
// picture does not change.
#pragma once
#include "display/block_base/block.h"
#include "display/colour/leakage_curve.h"

// The host's configuration of the compensation. Its curves and further tables are in a stream in the host's memory.
struct LeakageRecord {
  static constexpr u32 kMaxEntries = 20;

  u32 version, reserved;
  s32 temperatures[kMaxEntries], levels[kMaxEntries];  // in degrees and in nits, both 16.16 and ascending
  s32 reference_level;                                 // in nits (16.16); must be one of the `levels`
  u32 figure;
  u16 third_count, reserved2;
  u32 tables[2][kMaxEntries];
  u16 temperature_count, level_count;
  u64 stream;
  u32 stream_size, reserved3;
};
static_assert(sizeof(LeakageRecord) == 360);

struct LeakageStatus {
  // The latest brightness or temperature, and the range that contains it. The ranges lie between neighbouring `levels`
  // or `temperatures` of the host's record.
  struct RangeStatus {
    s32 last, low, high;  // the latest value, and both ends of its range (16.16)
    u32 figure;           // the host's table entry for this range
    s32 key;
    u32 factor;  // result of the curve for the position of `last` in the range, 0 to 1.0 (16.16)
  };
  u32 version;
  u8 is_enabled, is_configured;
  u8 reserved[2];
  RangeStatus brightness, temperature;
  // `factor` is the product of the factors for brightness and temperature. `figure` is a copy of
  // `LeakageRecord::figure`, which has no other use.
  u32 factor, figure;
};
static_assert(sizeof(LeakageStatus) == 64);

struct LeakageConfiguration {
  struct CurveSet {
    u16 figure;
    std::vector<u32> values;
    std::vector<u16> more_values;
  };
  struct GridCell {
    std::array<u32, 8> words;
    u16 last;
  };
  static constexpr u32 kCellCount = 17 * 17;
  using Curve = std::vector<CurveSegment>;

  LeakageRecord record{};
  u32 reference = 0;  // index of the reference level, counted from 1
  std::vector<CurveSet> curve_sets;
  std::vector<std::array<u16, 6>> entries;
  std::vector<std::vector<GridCell>> grids;
  std::vector<Curve> curves;

  // Reads the curves and further tables from the host's stream. Returns false if the stream does not match `record`.
  bool read(std::span<const u8> stream);

 private:
  static bool read_curve(NestedRecordReader& descriptor, Curve& curve);
};

class LateralLeakageHandler final : GXV::PropertyOwner {
 public:
  explicit LateralLeakageHandler(GXV::PipeServices& pipe) : pipe_(pipe) {}

  void did_boot();
  void set_level(u32 nits);               // sets the brightness in nits (16.16)
  void set_temperature(s32 temperature);  // sets the temperature of the whole panel, in degrees (16.16)

  const LeakageConfiguration& configuration() const { return *configuration_; }

  // The host's configuration, and the status that the host reads.
  GXVStatus get_status(LeakageStatus& status);
  GXVStatus set_configuration(const LeakageRecord& record, GXV::BlockParameters, std::span<u8> stream);

 private:
  GXVStatus on_property_changed(GXV::RuntimeProperty, bool is_new) override;
  struct Axis {
    LeakageStatus::RangeStatus figure{};
    s32 (LeakageRecord::*const keys)[LeakageRecord::kMaxEntries];
    u16 LeakageRecord::*const count;
    const u32 table;
  };
  bool is_active() const { return configuration_ && is_enabled_; }
  void update_axis(Axis& axis, s32 value);
  void select_table_range(Axis& axis);
  void select_table_ranges();

  GXV::PipeServices& pipe_;
  Axis temperature_{
      .keys = &LeakageRecord::temperatures, .count = &LeakageRecord::temperature_count, .table = 0};
  Axis brightness_{.keys = &LeakageRecord::levels, .count = &LeakageRecord::level_count, .table = 1};
  std::unique_ptr<const LeakageConfiguration> configuration_;  // null if the host has sent none
  GXV::Property<GXV::RuntimeProperty::enableLatLeakComp> is_enabled_{pipe_.properties, *this, true};
};
