// Keeps the history of the wear of a panel's subpixels. Calculates statistics for the host and compensation maps for
// the hardware. Each longer operation is a command. Only one command can be active; it runs on a separate thread, which
// finally calls the completion with the result.
//
//   if (processor.request_update({this, on_history_updated}, usage, 16) == GXV_OK) ...
//
// There are two variants, which store the history in the firmware's memory (on_device.h) or on the host
// (host_assisted.h).
#pragma once
#include <memory>

#include "display/burnin/processor/resampler.h"
#include "display/burnin/processor/statistics.h"
#include "display/library/scheduler.h"
#include "display/memory/io_memory.h"

struct BicConfig {
  u32 width, height;  // size of the panel
  std::array<u32, 3> widths, heights;
  // In a compensation map, every n-th run of 128 samples must be stored uncompressed, so that decoding can start there
  // (map_format.h). These are the values of n at full and at lower resolution; 0: all runs may be compressed.
  std::array<u32, 2> raw_intervals{};
  bool is_interleaved = false;
  bool may_bypass_encryption = false;  // whether this device may exchange unencrypted histories with the host
};

struct BicResult {
  GXVStatus status = GXV_OK;
  u32 size = 0;                           // size of an exported history
  std::array<double, 3> highest_gains{};  // highest gains in the calculated maps
  std::array<u32, 3> map_sizes{};         // sizes of the maps' data
};
struct BicCompletion {
  void* context;
  void (*function)(void* context, const BicResult& result);
};

// The load of the subpixels since the last update: a sum for each of them, ordered by colour
struct BicExposureSums {
  IoMemory memory;
  std::array<u32, 3> offsets{};  // position of each colour in bytes
};

// The compensation maps of the three colours, which commands read or write
using BicMaps = std::array<BicMap, 3>;
struct BicMapSize {
  u16 width, height;
};
using BicMapSizes = std::array<BicMapSize, 3>;

class BICProcessor {
 public:
  enum State : u32 {
    kNone,
    kIdle,
    kInitialising,
    kUpdatingHistory,
    kCalculatingGains,
    kExportingHistory,
    kReportingBim,
    kReportingTbim,
    kResamplingMaps,
    kRewritingHistory
  };
  enum Variant : u32 { kHostAssisted = 0, kOnDevice = 1 };

  static std::unique_ptr<BICProcessor> create(u32 option);  // null if there is no such variant

  BICProcessor() = default;
  BICProcessor(const BICProcessor&) = delete;
  virtual ~BICProcessor() = default;

  bool setup(const BicParams& params, const BicConfig& config);
  bool set_params(const BicParams& params);
  void set_regions(std::span<const BicRegion> regions) { regions_ = regions; }
  bool is_initialised() const { return state_ != kNone; }
  virtual bool supports_scale(BicSubsampling scale) = 0;
  static bool supports_depth(u32 bits) { return bits == 16 || bits == 32; }
  virtual u32 history_bytes(BicSubsampling scale) const = 0;  // returns the size of a saved history
  // Whether the history that the host sent last is damaged.
  virtual bool is_history_corrupt() const { return false; }
  virtual void host_ready(bool) {}
  // Called when the host's driver stops. The next driver sends the history again, so `init` can be called again once
  // the active command has ended.
  virtual void await_history();

  // Commands. They return GXV_NOT_READY while another command is active.
  // `init` must be the first one. It can be called again only after `await_history`, or if there was not enough memory.
  bool init(BicCompletion completion, const IoMemory* saved, BicSubsampling scale);
  GXVStatus request_update(BicCompletion completion, BicExposureSums& usage, u32 sample_bits);
  GXVStatus export_saved_history(BicCompletion completion, IoMemory& output, BicSubsampling scale,
                                 bool bypass);
  GXVStatus rewrite_history(BicCompletion completion, IoMemory& buffer);
  GXVStatus request_bim(BicCompletion completion, BimRecord& output);
  GXVStatus request_tbim(BicCompletion completion, TbimRecord& output);
  GXVStatus request_gain_full(BicCompletion completion, const BicMaps& output);
  // Returns GXV_UNSUPPORTED if the variant only creates maps at full resolution.
  GXVStatus request_gain(BicCompletion completion, const std::array<BicSubsampling, 3>& scales,
                         const BicMapSizes& sizes, const BicMaps& output);
  GXVStatus request_resample(BicCompletion completion, const BicMaps& source, const BicMaps& result,
                             BicSubsampling scale, const BicMapSizes& sizes);

 protected:
  struct Command {
    BicCompletion completion;
    IoMemory* memory = nullptr;
    BicExposureSums* usage = nullptr;
    u32 sample_bits = 0;
    BicSubsampling scale{};
    void* record = nullptr;  // record that receives the statistics
    BicMaps maps{}, source{};
    BicMapSizes sizes{};
  };

  // Execute a command. These functions are called on the processor's background thread.
  virtual GXVStatus run_init(const Command& command) = 0;
  virtual GXVStatus run_update(const Command& command) = 0;
  virtual BicResult run_gain_calculation(const Command& command) = 0;
  virtual BicResult run_history_export(const Command& command) = 0;
  virtual GXVStatus create_bim_report(BimRecord& output) = 0;
  virtual GXVStatus create_tbim_report(TbimRecord& output) = 0;

  BicMapFormat make_map_format(BicSubsampling scale) const;
  void set_background_state_gated(State state);

  BicConfig config_{};
  const BicParams* params_ = nullptr;
  std::span<const BicRegion> regions_;
  UPWorkloop gate_;  // protects the state of the processor

 private:
  GXVStatus start(State state, const Command& command);
  GXVStatus queue_command_gated(State state, const Command& command);
  void background();
  BicResult run_command();
  BicResult run_resampling();

  State state_ = kNone;
  State idle_state_ = kIdle;  // the state after each command
  Command command_{};         // the active command
  Ref<UPAsynchronousScheduler> worker_;
};
