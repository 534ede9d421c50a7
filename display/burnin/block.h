// Compensates for the ageing of the panel. The hardware measures the load of each subpixel. The processor
// (processor/processor.h) adds the load to the subpixel's history and calculates compensation maps, with which the
// hardware multiplies every frame.
//
// The host stores the history. Nothing is compensated until the host has sent the history. After that, the block
// executes one job at a time. Each job ends in `kRunning`, where the next one begins.
#pragma once
// needs: display/burnin
#include "display/block_base/block.h"
#include "display/burnin/exposure.h"
#include "display/burnin/screen_time.h"
#include "display/burnin/table_set.h"
#include "display/burnin/temperature_grid.h"
#include "display/burnin/transfers/transfers.h"
#include "display/protocol/vsh_record.h"

namespace GXV {

// Returns a completion that runs `function` in the gate, because the burn-in processor calls completions on its own
// thread.
template <auto function, typename Owner>
BicCompletion make_gated_completion(Owner& owner) {
  return {&owner, [](void* object, const BicResult& result) {
            Owner& self = *static_cast<Owner*>(object);
            static_cast<void>(self.block_manager().in_gate([&] {
              (self.*function)(result);
              return GXV_OK;
            }));
          }};
}

// Return the number of samples of a map whose resolution is reduced by `factor`.
u16 bic_sample_column_count(u32 width, u32 factor);
u16 bic_sample_row_count(u32 height, u32 factor);

class UPBlock_BICS_v4 final : public UPBlock, BicExposure::Owner {
 public:
  enum State : u32 {
    kAwaitHistory,
    kHistoryImport,
    kRunning,
    kHistoryUpdate,
    kBicCompute,
    kHistoryExport,
    kBimCompute,
    kTbimCompute,
    kBicResample,
  };

  explicit UPBlock_BICS_v4(PipeServices& pipe);

  // Start (start.cpp)

  // Sets the memory for the buffers that `alloc_early_buffers` creates.
  void set_memory(Ref<KSQMemoryMap> memory) { memory_.emplace(std::move(memory)); }
  bool did_boot() override;
  bool alloc_early_buffers();
  bool alloc_late_buffers();
  bool set_processor(std::unique_ptr<BICProcessor> processor);  // returns false if there is no processor
  bool has_processor() const { return static_cast<bool>(processor_); }
  void set_config(const BicParams& params);
  // The VSH record is sent to the host as a part of the panel's history.
  void attach(VshRecordOwner& vsh) { vsh_ = &vsh; }

  // Uses the compensation maps that the boot loader has left in memory.
  void deploy_bic(std::span<const u32> image) { transfers_.deploy_bic(image); }

  // Power
  bool did_power_on() override;
  void did_stop() override;
  void will_power_off() override;
  void mark_all_registers_dirty() override;
  bool can_access_hw() const { return is_powered_; }

  // Frames (program.cpp)
  GXVStatus program_frame(const SwapRequest& request, bool is_passthrough) override;
  bool is_ready(ActiveRegion& region) override;
  GXVStatus program_active_region(const ActiveRegion& region) override;
  void frame_done(u32 frame);
  void end_measurement();  // ends the measurement of the wear until the next frame, because the panel is dark
  // Called when this swap is displayed; releases the previous maps if the hardware no longer reads them.
  void release_retired_tables(u32 swap_id);
  // Adds the memory traffic of this block for one line of the panel to both sums, `*first` and `*second`. The traffic
  // is the same for all frames, so `record` is ignored. If `accumulate` is false, the previous sums are replaced.
  void accumulate_stats(std::span<const float, 129> record, float* first, float* second,
                        bool accumulate) const;

  // Conditions that influence the wear of the panel (program.cpp, counting.cpp)
  void set_level(u32 level);  // sets the brightness of the panel, in nits (16.16)
  void set_average_picture_level(
      double level);  // sets the average brightness of the picture; 1: completely white
  // Set the source of the temperatures; null: there is none any more. The 2D source provides a temperature for each
  // part of the panel. The 1D source provides one for the whole panel and is used if there is no 2D source.
  void attach_temperature_2d(const PanelTemperatures* parts);
  void attach_temperature_1d(const PanelTemperatures* whole);
  void request_gains_update();  // called when the temperatures of the panel's parts have changed
  // Called when the temperature of the whole panel has changed, which has no effect while there is a 2D source.
  void request_update_unless_held();
  void set_statistics_allowed(bool allowed);
  bool statistics_enabled() const;
  bool measures_wear_in_always_on_mode() const { return statistics_enabled() && !skips_always_on_; }

  // State (state.cpp)
  State state() const { return state_; }
  const GXVBlockManager& block_manager() const { return pipe.block_data; }
  void set_state(State state);
  void await_history();        // called when the host's driver stops; the next driver sends the history
  GXVStatus request_update();  // requests new compensation maps
  GXVStatus get_aot_record_c(ScreenTimeRecord& record) {
    record = screen_time_.record();
    return GXV_OK;
  }
  // Called by the host's driver. Some variants of the processor let the host keep the history and calculate the
  // compensation; `first` is not 0 if the driver is ready for this. `second` is ignored. Returns 0.
  u32 forward_query(u64 first, u64 second);
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;

 private:
  friend class BicTransfers;

  // --- Start --------------------------------------------------------------------------------------------------------
  // The hardware captures the panel in stripes. On this chip there is a single one, with as many samples of each colour
  // as pixels.
  struct Stripe {
    std::array<u32, 3> widths;
    u32 height;
  };
  static constexpr u32 stripe_width(u32 width, u32 /*channel*/) { return width; }
  Stripe compute_striping() const;
  bool read_tunables();  // returns false if the hardware has none
  bool adopt_boot_tables();
  void adopt_boot_headroom();

  // --- Exposure -----------------------------------------------------------------------------------------------------
  // Adds the wear by the displayed picture. Called before the picture or its conditions change, or (`is_last`) when no
  // more frames are captured.
  void record_exposure(bool is_last = false);
  void on_frame_exposure_added() override;
  bool accepts_frames() const override { return state_ != kHistoryUpdate; }
  u32 state_for_trace() const override { return state_; }

  // --- State --------------------------------------------------------------------------------------------------------
  void begin_next_job();
  void update_history();
  void update_tables();
  void on_history_updated(const BicResult& result);
  void on_tables_created(const BicResult& result);
  void replace_tables(Ref<BicData> tables);

  // --- Levels and gains ---------------------------------------------------------------------------------------------
  void update_brightness_levels(double level);  // `level` is in nits
  void update_gains();

  static constexpr BicData::UncompressedRunIntervals kUncompressedRunIntervals{11, 3};

  // --- Registers ----------------------------------------------------------------------------------------------------
  enum DirtyFlag : u32 {
    kGains = 1 << 1,
    kTableAddresses = 1 << 2,
    kMapFormats = 1 << 3,
    kTunables = 1 << 4,
    kCaptureAddresses = 1 << 5,  // once they are written, the statistics start
    kTemperatures = 1 << 6,
    kStatisticsSettings = 1 << 8,
    kBrightnessLevel = 1 << 9,
    kExposureSettings = 1 << 10,
    kControlWord = 1 << 11,
    kReadOutTiming = 1 << 12,
  };
  bool can_compensate() const { return is_enabled_ && current_ && current_->is_valid; }
  // Returns whether any of the `dirty` settings must be written, and marks them as written.
  bool consume_change(u32 dirty);
  void program_tables();
  void program_compensation();
  void program_statistics();
  void update_brightness_limits();
  void write_control(bool compensates, bool counts);
  void write_tunables();
  void write_map_formats();
  void write_table_addresses();
  void write_gains();
  void write_exposure_tables(u32 shift);
  void write_capture_addresses();
  void write_temperatures();

  const BicParams* params_ = &bics_params(30);
  std::unique_ptr<BICProcessor> processor_;
  std::array<BicRegion, 15> regions_;  // the regions whose wear is reported to the host
  State state_ = kAwaitHistory;
  bool has_history_ = false;
  BicExposure exposure_{*this};
  u64 second_ = 0;  // duration of a second in ticks
  // The wear by the displayed picture has been added to the sums in `exposure_` up to this time, in ticks. 0: the wear
  // by this picture is not added.
  u64 accounted_until_ = 0;
  u64 changed_ = 0;  // ticks; time of the last change of the picture or its brightness
  u64 delay_ = 0;    // how long the last frame of a moving picture was added after it was due, in ticks
  bool skips_always_on_ = false;  // collects no statistics in always-on mode

  std::optional<MemBlockAllocator> memory_;  // empty: the host's driver must provide memory
  BicDataPool pool_;
  Ref<BicData> current_, next_, retired_;
  u32 retired_until_ = 0;           // the swap after which the hardware no longer reads the parked tables
  bool is_current_in_use_ = false;  // whether the hardware may still read the current tables

  // Publishes the panel's total hours of use.
  void publish_screen_time() { pipe.publish("Time", static_cast<u32>(screen_time_.seconds() / 3600)); }
  ScreenTime screen_time_;
  VshRecordOwner* vsh_ = nullptr;
  BicTransfers transfers_{*this};

  u32 level_ = 100 << 16;
  double picture_level_ = 0;
  BicBrightnessLevels levels_;
  BicWearByTemperatureTable wear_by_heat_{};
  // The value of `pipe.highest_brightness` for which the maximum wear caused by a single frame was last calculated.
  u32 highest_brightness_ = 0;
  struct {
    // The shifts for which the tables in the hardware were calculated.
    std::optional<u32> exposure_shift, light_shift;
  } written_;
  std::array<double, 3> ageing_{};  // for each colour, the gain that its most worn subpixel needs
  // Register values for each colour (8.24): the factor for the gains in the compensation maps, and the factor by which
  // the whole picture is dimmed so that worn subpixels can be made brighter.
  std::array<u32, 3> gains_{}, headroom_{};
  const PanelTemperatures *part_temperatures_ = nullptr, *whole_temperature_ = nullptr;

  u32 dirty_ = 0;
  u32 control_ = 0;  // last value written to the control register
  std::array<std::array<u32, 3>, 3> tunables_{};
  std::array<u32, 3> formats_{};  // formats of the maps in the hardware
  bool is_powered_ = false, allows_statistics_ = true;
  bool is_adopting_ = false;  // the next frame must update the whole panel, because it uses new tables
  bool is_update_requested_ = false;

  Property<RuntimeProperty::enableBIC> is_enabled_{pipe.properties, *this, true};
  Property<RuntimeProperty::enableBICUpdates> allows_updates_{pipe.properties, true};
  Property<RuntimeProperty::enableSBIM> has_sbim_{pipe.properties, *this, false};
};

}  // namespace GXV
