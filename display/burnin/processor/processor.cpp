#include "display/burnin/processor/processor.h"

#include "display/burnin/processor/host_assisted.h"
#include "display/burnin/processor/on_device.h"
#include "display/library/log.h"
#include "display/platform/gxv_boot_args.h"

namespace {
constexpr const char* kStateNames[] = {"invalid", "idle", "init", "update",       "gain",
                                       "export",  "bim",  "tbim", "resample BIC", "rewrite history"};

const char* name_of(u32 state) { return state < std::size(kStateNames) ? kStateNames[state] : "???"; }
}  // namespace

std::unique_ptr<BICProcessor> BICProcessor::create(u32 option) {
  if (option == kOnDevice) return std::make_unique<OnDeviceBicProcessor>();
  if (option == kHostAssisted) return std::make_unique<HostAssistedBicProcessor>();
  log_error("GXV BICProcessor create: unsupported option requested.\n");
  return nullptr;
}

bool BICProcessor::setup(const BicParams& params, const BicConfig& config) {
  if (config.is_interleaved) {
    log_error("BICProcessor::%s: Interleave mismatch\n", __func__);
    return false;
  }
  config_ = config;
  return set_params(params);
}

bool BICProcessor::set_params(const BicParams& params) {
  params_ = &params;
  return true;
}

BicMapFormat BICProcessor::make_map_format(BicSubsampling scale) const {
  return {params_->sample_bits, config_.raw_intervals[!scale.is_full_resolution()], params_->alignment};
}

bool BICProcessor::init(BicCompletion completion, const IoMemory* saved, BicSubsampling scale) {
  if (state_ != kNone) return false;
  if (const u32 size = history_bytes(scale); saved && *saved && size > saved->size()) {
    log_error("GXV BICS init: history size = %X, expected %lX\n", saved->size(), u64{size});
    return false;
  }
  if (!worker_) {
    gate_.init("gxv_bic_proc", 4096, 16);
    worker_ = UPAsynchronousScheduler::create("gxv_bic_proc_async", 12288, 8);
  }
  idle_state_ = kIdle;
  const Command command{.completion = completion, .memory = const_cast<IoMemory*>(saved), .scale = scale};
  return gate_.runAction([&] { return queue_command_gated(kInitialising, command); }) == GXV_OK;
}

void BICProcessor::await_history() {
  if (!is_initialised()) return;
  gate_.runAction([this] {
    idle_state_ = kNone;
    if (state_ == kIdle) state_ = kNone;
  });
}

GXVStatus BICProcessor::request_update(BicCompletion completion, BicExposureSums& usage, u32 sample_bits) {
  return start(kUpdatingHistory, {.completion = completion, .usage = &usage, .sample_bits = sample_bits});
}

GXVStatus BICProcessor::export_saved_history(BicCompletion completion, IoMemory& output, BicSubsampling scale,
                                             bool bypass) {
  if (!scale.is_supported()) {
    log_error("GXV %s: Invalid BIS scale factor: %d x %d\n", __func__, scale.x, scale.y);
    return GXV_UNSUPPORTED;
  }
  if (bypass && !(config_.may_bypass_encryption && gxv_boot_args_available())) {
    log_error("%s: encryption bypass not supported for this device\n", __func__);
    return GXV_UNSUPPORTED;
  }
  if (!output || output.size() < history_bytes(scale)) {
    log_error("GXV %s: Buffer missing or too small\n", __func__);
    return GXV_INVALID;
  }
  return start(kExportingHistory, {.completion = completion, .memory = &output, .scale = scale});
}

GXVStatus BICProcessor::rewrite_history(BicCompletion completion, IoMemory& buffer) {
  if (!(config_.may_bypass_encryption && gxv_boot_args_available())) {
    log_error("%s: decryption bypass not supported for this device\n", __func__);
    return GXV_UNSUPPORTED;
  }
  return start(kRewritingHistory, {.completion = completion, .memory = &buffer});
}

GXVStatus BICProcessor::request_bim(BicCompletion completion, BimRecord& output) {
  return start(kReportingBim, {.completion = completion, .record = &output});
}
GXVStatus BICProcessor::request_tbim(BicCompletion completion, TbimRecord& output) {
  return start(kReportingTbim, {.completion = completion, .record = &output});
}
GXVStatus BICProcessor::request_gain_full(BicCompletion completion, const BicMaps& output) {
  BicMapSizes sizes;
  for (u32 i = 0; i < sizes.size(); ++i)
    sizes[i] = {static_cast<u16>(config_.widths[i]), static_cast<u16>(config_.heights[i])};
  return request_gain(completion, {}, sizes, output);
}

GXVStatus BICProcessor::request_gain(BicCompletion completion, const std::array<BicSubsampling, 3>& scales,
                                     const BicMapSizes& sizes, const BicMaps& output) {
  for (u32 i = 0; i < scales.size(); ++i)
    if (!scales[i].is_full_resolution() || sizes[i].width != config_.widths[i] ||
        sizes[i].height != config_.heights[i])
      return GXV_UNSUPPORTED;
  return start(kCalculatingGains, {.completion = completion, .maps = output});
}

GXVStatus BICProcessor::request_resample(BicCompletion completion, const BicMaps& source,
                                         const BicMaps& result, BicSubsampling scale,
                                         const BicMapSizes& sizes) {
  if (!scale.is_supported() || scale.is_full_resolution()) return GXV_INVALID;
  return start(kResamplingMaps,
               {.completion = completion, .scale = scale, .maps = result, .source = source, .sizes = sizes});
}

GXVStatus BICProcessor::start(State state, const Command& command) {
  if (!is_initialised()) return GXV_NOT_READY;
  return gate_.runAction(
      [&] { return state_ == kIdle ? queue_command_gated(state, command) : GXV_NOT_READY; });
}

GXVStatus BICProcessor::queue_command_gated(State state, const Command& command) {
  const State before = state_;
  command_ = command;
  set_background_state_gated(state);
  const GXVStatus status = worker_->startThreadWithAction([this] { background(); });
  if (status != GXV_OK) state_ = before;
  return status;
}

void BICProcessor::set_background_state_gated(State state) {
  if (state_ > kIdle && state > kIdle)
    log_error("GXV.UBP %s, suspicious state transition %s => %s\n", __func__, name_of(state_),
              name_of(state));
  state_ = state;
}

// Executes the active command. The state is changed before the completion is called, because the completion may start
// the next command.
void BICProcessor::background() {
  const BicResult result = run_command();
  const BicCompletion completion = command_.completion;
  gate_.runAction([this] { set_background_state_gated(idle_state_); });
  if (completion.function) completion.function(completion.context, result);
}

BicResult BICProcessor::run_command() {
  switch (state_) {
    case kInitialising: return {run_init(command_)};
    case kUpdatingHistory: return {run_update(command_)};
    case kCalculatingGains: return run_gain_calculation(command_);
    case kExportingHistory: return run_history_export(command_);
    case kReportingBim: return {create_bim_report(*static_cast<BimRecord*>(command_.record))};
    case kReportingTbim: return {create_tbim_report(*static_cast<TbimRecord*>(command_.record))};
    case kResamplingMaps: return run_resampling();
    case kRewritingHistory: return {GXV_UNSUPPORTED};
    default: log_error("GXV.UBP %s: Illegal state set\n", "background"); return {GXV_ERROR};
  }
}

BicResult BICProcessor::run_resampling() {
  BicResult result;
  for (u32 i = 0; i < 3; ++i) {
    const BicResampleRequest request{command_.source[i],      config_.widths[i], config_.heights[i],
                                     command_.scale,          command_.maps[i],  command_.sizes[i].width,
                                     command_.sizes[i].height};
    if (!bic_map_decode(make_map_format({}), make_map_format(command_.scale), request, result.map_sizes[i]))
      return {GXV_ERROR};
  }
  return result;
}
