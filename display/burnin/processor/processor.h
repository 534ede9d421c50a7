// Keeps the history of a panel's subpixels and makes of it what others need: statistics for the host, compensation maps
// for the hardware. All that takes long is a command, one at a time: it is taken at once, done by a thread of its own, and
// its completion tells the result there.
//
//   if (processor.request_update({this, history_updated}, usage, 16) == GXV_OK) ...
//
// Where the history lies is up to the variant: here (on_device.h), or at the host (host_assisted.h).
#pragma once
#include <memory>

#include "display/burnin/processor/resampler.h"
#include "display/burnin/processor/statistics.h"
#include "display/library/scheduler.h"
#include "display/memory/io_memory.h"

struct BicConfig {
  u32 width, height;  // of the panel
  std::array<u32, 3> widths, heights;
  std::array<u32, 2>
      raw_intervals{};  // of compensation maps: as fine as the panel, and coarser ones; 0: none
  bool is_interleaved = false;
  bool may_bypass_encryption = false;  // the device may exchange histories in the clear
};

struct BicResult {
  GXVStatus status = GXV_OK;
  u32 size = 0;                           // of an exported history
  std::array<double, 3> highest_gains{};  // of the maps that were made
  std::array<u32, 3> map_sizes{};         // of their data
};
struct BicCompletion {
  void* context;
  void (*function)(void* context, const BicResult& result);
};

// How much the subpixels have worked lately: a sum for each of them, colour after colour.
struct BicUsage {
  IoMemory memory;
  std::array<u32, 3> offsets{};  // of the colours, in bytes
};

// The maps of the three colours: where to put them, or where they are.
using BicMaps = std::array<BicMap, 3>;
struct BicSize {
  u16 width, height;
};
using BicSizes = std::array<BicSize, 3>;

class BICProcessor {
 public:
  enum State : u32 { kNone, kIdle, kInit, kUpdate, kGain, kExport, kBim, kTbim, kResample, kRewrite };
  enum Option : u32 { kHostAssisted = 0, kOnDevice = 1 };

  static std::unique_ptr<BICProcessor> create(u32 option);  // null if there is no such variant

  BICProcessor() = default;
  BICProcessor(const BICProcessor&) = delete;
  virtual ~BICProcessor() = default;

  bool setup(const BicParams& params, const BicConfig& config);
  bool set_params(const BicParams& params);
  void set_regions(std::span<const BicRegion> regions) { regions_ = regions; }
  bool is_initialised() const { return state_ != kNone; }
  virtual bool supports_scale(BicScale scale) = 0;
  static bool supports_depth(u32 bits) { return bits == 16 || bits == 32; }
  virtual u32 history_bytes(BicScale scale) const = 0;       // of what is saved
  virtual bool is_history_corrupt() const { return false; }  // the last one that was brought
  virtual void host_ready(bool) {}
  virtual void await_history();  // once what is under way is over: the next driver of the host brings it

  // Commands. GXV_NOT_READY: another one is under way.
  // `init` comes first, and again only if the history is awaited.
  bool init(BicCompletion completion, const IoMemory* saved, BicScale scale);
  GXVStatus request_update(BicCompletion completion, BicUsage& usage, u32 sample_bits);
  GXVStatus export_saved_history(BicCompletion completion, IoMemory& output, BicScale scale, bool bypass);
  GXVStatus rewrite_history(BicCompletion completion, IoMemory& buffer);
  GXVStatus request_bim(BicCompletion completion, BimRecord& output);
  GXVStatus request_tbim(BicCompletion completion, TbimRecord& output);
  GXVStatus request_gain_full(BicCompletion completion, const BicMaps& output);
  GXVStatus request_gain(BicCompletion completion, const std::array<BicScale, 3>& scales,
                         const BicSizes& sizes,
                         const BicMaps& output);  // GXV_UNSUPPORTED: only maps as fine as the panel are made
  GXVStatus request_resample(BicCompletion completion, const BicMaps& source, const BicMaps& result,
                             BicScale scale, const BicSizes& sizes);

 protected:
  struct Command {
    BicCompletion completion;
    IoMemory* memory = nullptr;
    BicUsage* usage = nullptr;
    u32 sample_bits = 0;
    BicScale scale{};
    void* record = nullptr;  // for statistics
    BicMaps maps{}, source{};
    BicSizes sizes{};
  };

  // What the thread does for each command.
  virtual GXVStatus init_worker(const Command& command) = 0;
  virtual GXVStatus update_worker(const Command& command) = 0;
  virtual BicResult gain_worker(const Command& command) = 0;
  virtual BicResult export_worker(const Command& command) = 0;
  virtual GXVStatus bim_worker(BimRecord& output) = 0;
  virtual GXVStatus tbim_worker(TbimRecord& output) = 0;

  BicMapFormat map_format(BicScale scale) const;
  void set_background_state_gated(State state);

  BicConfig config_{};
  const BicParams* params_ = nullptr;
  std::span<const BicRegion> regions_;
  UPWorkloop gate_;  // guards the state

 private:
  GXVStatus start(State state, const Command& command);
  GXVStatus queue_gated(State state, const Command& command);
  void background();
  BicResult perform();
  BicResult resample_worker();

  State state_ = kNone;
  State rest_ = kIdle;  // behind each command
  Command command_{};   // under way
  Ref<UPAsynchronousScheduler> worker_;
};
