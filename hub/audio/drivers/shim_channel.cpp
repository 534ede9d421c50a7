#include "hub/audio/drivers/shim_channel.h"

#include <bit>

#include "hub/audio/failure.h"
#include "hub/framework/power/power_state_manager.h"
#include "hub/framework/profile/profiler.h"

constinit ShimChannel microphone_shim_channel('p0rx', ShimDirection::receive, 0, microphone_channel);
constinit ShimChannel output_shim_channel('detO', ShimDirection::transmit, 1, haptic_channel);
constinit AudioShim audio_shim;

namespace {
void trace_transfer(bool is_over, u32 channel, u32 bytes) {
  constexpr u32 kProfiler = 11, kClass = 10, kTransfer = 112;
  if (Profiler* const profiler = HMX_profiler_get(kProfiler))
    HMX_profile_event11(profiler, kClass, kTransfer, is_over, channel, bytes, 0);
}
}  // namespace

bool ShimChannel::is_valid(const ShimChannelConfig& config) const {
  return std::has_single_bit(config.burst) && config.burst <= 4 && std::has_single_bit(config.bits) &&
         config.bits >= 8 && config.bits <= 32;
}

IoStatus ShimChannel::perform_configure() {
  channel_.set_transfer_format(std::countr_zero(settings_.bits / 8u), std::countr_zero(settings_.burst));
  return IoStatus::ok;
}

IoStatus ShimChannel::attach() {
  if (is_attached_) return IoStatus::ok;
  const IoStatus status = log_kernel_failure("KSQ_dev_control(mShimChannelInst, KSQ_DEV_INIT, mShimInst, 0)",
                                             channel_.start(), IoStatus::driver_failed);
  is_attached_ = status == IoStatus::ok;
  return status;
}

IoStatus ShimChannel::perform_enable(bool on) {
  if (!on && !is_attached_)
    return log_driver_failure(FailureKind::condition, "mIsConfigured", IoStatus::no_mapping);
  if (const IoStatus status = attach(); status != IoStatus::ok) return status;
  if (on)
    channel_.enable(nullptr, nullptr);
  else
    channel_.disable();
  return IoStatus::ok;
}

IoStatus ShimChannel::perform_reset() {
  const IoStatus status = attach();
  if (status == IoStatus::ok) channel_.reset();
  return status;
}

IoStatus ShimChannel::readData(std::span<std::byte> buffer, u32& size) {
  if (transmits_) return log_driver_failure(FailureKind::condition, "!(mIsTx)", IoStatus::unsupported);
  trace_transfer(false, number_, static_cast<u32>(buffer.size()));
  size = channel_.read({reinterpret_cast<u8*>(buffer.data()), buffer.size()});
  trace_transfer(true, number_, size);
  return IoStatus::ok;
}
IoStatus ShimChannel::writeData(Bytes data, u32& size) {
  if (!transmits_) return log_driver_failure(FailureKind::condition, "!(!mIsTx)", IoStatus::unsupported);
  trace_transfer(false, number_, static_cast<u32>(data.size()));
  size = channel_.write({reinterpret_cast<const u8*>(data.data()), data.size()});
  trace_transfer(true, number_, size);
  return IoStatus::ok;
}

IoStatus AudioShim::perform_enable(bool on) {
  return dma_power.setClientActive(PowerStateManager::audio, on);
}
