// Light leaks sideways from a pixel into its neighbours, by how bright and how warm the panel is. The host describes that by
// tables and curves, and asks which part of them holds now: it changes when brightness or temperature leave the range
// between two of their keys. No register of this pipe takes it, so the picture stays as it is.
#pragma once
#include "display/block_base/block.h"
#include "display/colour/leakage_curve.h"

// The host's configuration. The rest of it is a stream in the host's memory.
struct LeakageRecord {
  static constexpr u32 kMost = 20;

  u32 version, reserved;
  s32 temperatures[kMost], levels[kMost];  // 16.16 degrees and nits, ascending
  s32 reference_level;                     // one of them
  u32 figure;
  u16 third_count, reserved2;
  u32 tables[2][kMost];
  u16 temperature_count, level_count;
  u64 stream;
  u32 stream_size, reserved3;
};
static_assert(sizeof(LeakageRecord) == 360);

struct LeakageStatus {
  struct Figure {         // of the brightness, and of the temperature
    s32 last, low, high;  // 16.16; the range that the other figures are for
    u32 figure;           // of its table
    s32 key;
    u32 factor;  // by its curve, as far as it is on the way to the next key; 16.16
  };
  u32 version;
  u8 is_enabled, is_configured;
  u8 reserved[2];
  Figure brightness, temperature;
  u32 factor, figure;  // both together, and the record's
};
static_assert(sizeof(LeakageStatus) == 64);

struct LeakageConfiguration {
  struct CurveSet {
    u16 figure;
    std::vector<u32> values;
    std::vector<u16> more_values;
  };
  struct Cell {
    std::array<u32, 8> words;
    u16 last;
  };
  static constexpr u32 kCells = 17 * 17;
  using Curve = std::vector<Curvelet>;

  LeakageRecord record{};
  u32 reference = 0;  // place of that level, from 1
  std::vector<CurveSet> curve_sets;
  std::vector<std::array<u16, 6>> entries;
  std::vector<std::vector<Cell>> grids;
  std::vector<Curve> curves;

  // False: the stream is not what the record says.
  bool read(std::span<const u8> stream);

 private:
  static bool read_curve(NestedReader& descriptor, Curve& curve);
};

class LateralLeakageHandler final : GXV::PropertyOwner {
 public:
  explicit LateralLeakageHandler(GXV::PipeServices& pipe) : pipe_(pipe) {}

  void did_boot();
  void set_level(u32 nits);               // 16.16
  void set_temperature(s32 temperature);  // 16.16 degrees, of the panel as a whole

  const LeakageConfiguration& configuration() const { return *configuration_; }

  // For the host
  GXVStatus get_status(LeakageStatus& status);
  GXVStatus set_configuration(const LeakageRecord& record, GXV::BlockParameters, std::span<u8> stream);

 private:
  GXVStatus property_changed(GXV::RuntimeProperty, bool is_new) override;
  struct Axis {
    LeakageStatus::Figure figure{};
    s32 (LeakageRecord::*const keys)[LeakageRecord::kMost];
    u16 LeakageRecord::*const count;
    const u32 table;
  };
  bool is_active() const { return configuration_ && is_enabled_; }
  void follow(Axis& axis, s32 value);
  void choose_range(Axis& axis);
  void choose_ranges();

  GXV::PipeServices& pipe_;
  Axis temperature_{
      .keys = &LeakageRecord::temperatures, .count = &LeakageRecord::temperature_count, .table = 0};
  Axis brightness_{.keys = &LeakageRecord::levels, .count = &LeakageRecord::level_count, .table = 1};
  std::unique_ptr<const LeakageConfiguration> configuration_;  // null: the host has none
  GXV::Property<GXV::RuntimeProperty::enableLatLeakComp> is_enabled_{pipe_.properties, *this, true};
};
