#include "display/burnin/processor/host_assisted.h"

#include <cstring>

#include "display/burnin/processor/map_encoder.h"
#include "display/library/log.h"
#include "display/link/link.h"

namespace {
constexpr BicSubsampling kCoarseScale{2, 2};

GXVStatus to_status(u32 host_status) { return host_status ? GXV_ERROR : GXV_OK; }

// Converts the identifier of a panel's gain parameters to the one that the host uses for them.
u32 gain_parameter_id(u32 set) {
  constexpr u32 kUnknown = 5;
  constexpr u8 kIds[60] = {1, 6, 8,  7,  5,  9,  10, 3, 3, 18, 19, 20, 21, 15, 16, 17, 0, 0, 0,  0,
                           0, 0, 0,  0,  0,  0,  0,  0, 0, 23, 24, 25, 26, 27, 28, 0,  0, 0, 0,  0,
                           0, 0, 29, 30, 31, 32, 0,  0, 0, 0,  0,  0,  0,  0,  0,  0,  0, 0, 33, 34};
  if (set < std::size(kIds)) return kIds[set];
  log_error("GXV: BICS %s: wrong gain_param_set: %u\n", "make_sep", set);
  return kUnknown;
}
}  // namespace

bool HostAssistedBicProcessor::supports_scale(BicSubsampling scale) {
  return scale.is_full_resolution() ||
         (scale == kCoarseScale && call_host(driver_calls::burn_in_takes_coarse));
}

u32 HostAssistedBicProcessor::history_bytes(BicSubsampling scale) const {
  constexpr u32 kSealed = 32, kCoarseSize = 0x30'0000;
  if (scale == kCoarseScale) return kCoarseSize;
  if (!scale.is_full_resolution()) {
    log_error("GXV %s: unsupported LTH downscale: %d x %d\n", "saved_history_bytes", scale.x, scale.y);
    return 0;
  }
  u32 count = 0;
  for (u32 i = 0; i < 3; ++i) count += config_.widths[i] * config_.heights[i];
  return count * sizeof(u32) + kSealed;
}

void HostAssistedBicProcessor::make_sep() {
  if (std::exchange(is_announced_, true)) return;
  const auto& [red, green, blue] = config_.widths;
  const bool is_interleaved = red == blue && red < config_.width && green == config_.width;
  call_host(driver_calls::burn_in_panel, config_.width, config_.height, is_interleaved,
            gain_parameter_id(params_->id));
}

void HostAssistedBicProcessor::host_ready(bool is_ready) {
  gate_.runAction([&] {
    is_host_ready_ = is_ready;
    if (is_ready) UPWorkloop::commandWakeup(&is_host_ready_);
  });
}

// Forgets what the host has received, because the next host driver has no data about the panel yet.
void HostAssistedBicProcessor::await_history() {
  BICProcessor::await_history();
  host_ready(false);
  is_announced_ = has_statistics_ = has_regions_ = false;
}

void HostAssistedBicProcessor::wait_host_ready() {
  gate_.runAction([&] {
    while (!is_host_ready_) gate_.commandSleep(&is_host_ready_);
  });
}

// The host accesses the buffer directly, so the cache is cleaned first.
template <typename Operation>
GXVStatus HostAssistedBicProcessor::run_with_host_buffer(const IoMemory& memory, Operation operation) {
  memory.clean_cache();
  wait_host_ready();
  const u32 handle = memory.host_handle();
  const u32 status = operation(u64{handle}, handle == 0);
  memory.clean_and_invalidate_cache();
  return to_status(status);
}

void HostAssistedBicProcessor::verify_tbim_tiles() {
  const u32 count = call_host(driver_calls::burn_in_regions);
  if (count == regions_.size()) return;
  log_error("GXV %s: tbim tile count mismatch\n", __func__);
  if (count < regions_.size()) regions_ = {};
}

GXVStatus HostAssistedBicProcessor::run_init(const Command& command) {
  make_sep();
  verify_tbim_tiles();
  return command.memory && *command.memory ? do_init(command) : GXV_OK;
}

// Transfers the history to or from the host. Full and reduced resolution need different calls.
template <typename Call, typename CoarseCall>
GXVStatus HostAssistedBicProcessor::transfer_history(const char* caller, const Command& command,
                                                     const Call& call, const CoarseCall& coarse_call) {
  if (!command.scale.is_full_resolution() && command.scale != kCoarseScale) {
    log_error("GXV.UBP %s: Unsupported LTH scaling: %d x %d\n", caller, command.scale.x, command.scale.y);
    return GXV_INVALID;
  }
  return run_with_host_buffer(*command.memory, [&](u64 buffer, bool has_none) {
    return command.scale.is_full_resolution() ? call_host(call, buffer, has_none)
                                              : call_host(coarse_call, buffer, has_none);
  });
}

GXVStatus HostAssistedBicProcessor::do_init(const Command& command) {
  return transfer_history(__func__, command, driver_calls::burn_in_bring, driver_calls::burn_in_bring_coarse);
}

GXVStatus HostAssistedBicProcessor::do_export(const Command& command) {
  return transfer_history(__func__, command, driver_calls::burn_in_save, driver_calls::burn_in_save_coarse);
}

BicResult HostAssistedBicProcessor::run_history_export(const Command& command) {
  return {.status = do_export(command), .size = history_bytes(command.scale)};
}

// Sends the statistics to the host. While the host is asleep, frames continue to be shown, and their statistics remain
// in the buffer.
GXVStatus HostAssistedBicProcessor::run_update(const Command& command) {
  if (!is_host_ready_ || !link_accepts_calls()) return GXV_NOT_READY;
  const auto& [memory, offsets] = *command.usage;
  return run_with_host_buffer(memory, [&](u64 buffer, bool has_none) {
    return +call_host(driver_calls::burn_in_update, buffer, offsets, command.sample_bits == 32, has_none)
                .status;
  });
}

BicResult HostAssistedBicProcessor::run_gain_calculation(const Command& command) {
  const auto request = std::make_unique<BicHostRequest>();
  std::unique_ptr<const BicHostReply> reply;
  request->has_no_regions = !call_host(driver_calls::burn_in_has_regions);
  u32 size = 0;
  std::array<u32, 3> offsets;
  for (u32 i = 0; i < 3; ++i) {
    offsets[i] = size;
    size += config_.widths[i] * config_.heights[i] * sizeof(u16);
  }
  IoMemory gains;
  if (iomem_alloc(gains, size) != GXV_OK) return {GXV_NO_MEMORY};
  request->offsets = offsets;
  request->statistics = statistics_;
  if (!request->has_no_regions) request->regions = region_losses_;
  const GXVStatus status = run_with_host_buffer(gains, [&](u64 buffer, bool has_none) {
    request->buffer = buffer;
    request->has_no_buffer = has_none;
    // The reply is on the heap, because it is too large for the stack.
    reply.reset(new BicHostReply(call_host(driver_calls::burn_in_gains, *request)));
    return +reply->status;
  });
  if (status != GXV_OK) return {status};
  if (!are_valid_bic_gains(reply->highest_gains)) {
    log_error("GXV: BICS %s: impossible gains\n", "gain_worker");
    return {GXV_INVALID};
  }
  statistics_ = reply->statistics;
  has_statistics_ = true;
  if (!request->has_no_regions) region_losses_ = reply->regions;
  has_regions_ = !request->has_no_regions;
  BicResult result{.highest_gains = reply->highest_gains};
  result.status = encode_gains(gains, offsets, command.maps, result.map_sizes);
  return result;
}

GXVStatus HostAssistedBicProcessor::encode_gains(const IoMemory& gains, const std::array<u32, 3>& offsets,
                                                 const BicMaps& maps, std::array<u32, 3>& sizes) const {
  const u32 most = (1u << params_->sample_bits) - 1;
  for (u32 i = 0; i < 3; ++i) {
    const u16* next = reinterpret_cast<const u16*>(&gains.bytes()[offsets[i]]);
    const auto sample = [&](u32, u32) { return std::min<u32>(*next++, most); };
    if (!bic_map_encode_channel(make_map_format({}), config_.widths[i], config_.heights[i], maps[i].table,
                                maps[i].data, sample, sizes[i]))
      return GXV_NO_MEMORY;
  }
  return GXV_OK;
}

GXVStatus HostAssistedBicProcessor::create_bim_report(BimRecord& output) {
  output.is_valid = has_statistics_;
  if (!has_statistics_) return GXV_NOT_FOUND;
  output.statistics = statistics_;
  return GXV_OK;
}

GXVStatus HostAssistedBicProcessor::create_tbim_report(TbimRecord& output) {
  if (regions_.empty()) return GXV_UNSUPPORTED;
  output.version = 0;
  if (!has_regions_) return GXV_NOT_FOUND;
  output = {.version = TbimRecord::kVersion, .region_count = static_cast<u32>(regions_.size())};
  const auto& [lowest, median, highest] = region_losses_.losses;
  for (u32 channel = 0; channel < 3; ++channel)
    for (u32 i = 0; i < std::min(output.region_count, BicHostRegions::kMaxRegions); ++i)
      output.losses[channel][i] = {lowest[channel][i], median[channel][i], highest[channel][i]};
  return GXV_OK;
}
