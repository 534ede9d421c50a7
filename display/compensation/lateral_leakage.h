// Light leaks sideways from a pixel into its neighbours, by how bright and how warm the panel is. The host describes that by
// tables and curves; whoever has hardware against it is told when brightness or temperature have left the range for which
// it has been set up.
#pragma once
#include "display/blocks/block.h"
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
    s32 last, low, high;  // 16.16; the range that the correction is for
    u32 figure;
    s32 key;
    u32 factor;  // 16.16
  };
  u32 version;
  u8 is_enabled, is_configured;
  u8 reserved[2];
  Figure brightness, temperature;
  u32 factor, figure;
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
  class Client {  // that corrects the picture
   public:
    virtual void leakage_changed() = 0;

   protected:
    ~Client() = default;
  };

  explicit LateralLeakageHandler(GXV::PipeServices& pipe) : pipe_(pipe) {}

  void did_boot();
  void attach(Client& client) { client_ = &client; }
  void set_level(u32 nits);               // 16.16
  void set_temperature(s32 temperature);  // 16.16 degrees, of the panel as a whole

  bool is_active() const { return configuration_ && is_enabled_; }
  const LeakageConfiguration& configuration() const { return *configuration_; }
  // What the client has set up, for which ranges.
  LeakageStatus::Figure brightness{}, temperature{};
  u32 factor = 0, figure = 0;

  // For the host
  GXVStatus get_status(LeakageStatus& status);
  GXVStatus set_configuration(const LeakageRecord& record, GXV::BlockParameters, std::span<u8> stream);

 private:
  GXVStatus property_changed(GXV::RuntimeProperty, bool is_new) override;
  struct Keys {
    s32 (LeakageRecord::*values)[LeakageRecord::kMost];
    u16 LeakageRecord::*count;
  };
  void follow(LeakageStatus::Figure& figure, s32 value, const Keys& keys);

  GXV::PipeServices& pipe_;
  Client* client_ = nullptr;
  std::unique_ptr<const LeakageConfiguration> configuration_;  // null: the host has none
  GXV::Property<GXV::RuntimeProperty::enableLatLeakComp> is_enabled_{pipe_.properties, *this, true};
};
