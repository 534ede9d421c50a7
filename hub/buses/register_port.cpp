#include "hub/buses/register_port.h"

namespace {
struct StatusMapping {
  KSQ_status status;
  IoStatus answer;
};
constexpr StatusMapping kStatusMappings[] = {
    {KSQ_ST_INVALID, IoStatus::bad_argument},
    {KSQ_ST_MISALIGNED, IoStatus::misaligned},
    {KSQ_ST_BUSY, IoStatus::busy},
    {KSQ_ST_NOT_READY, IoStatus::not_ready},
    {KSQ_ST_UNKNOWN_STATE, IoStatus::device_error},
    {KSQ_ST_BAD_STATE, IoStatus::unsupported},
    {KSQ_ST_NOT_FOUND, IoStatus::not_found},
    {KSQ_ST_FULL, IoStatus::overrun},
    {KSQ_ST_TIMED_OUT, IoStatus::timed_out},
    {KSQ_ST_CHANNEL_FAILED, IoStatus::aborted},
};

IoStatus to_io_status(KSQ_status status) {
  if (!KSQ_ST_IS_ERROR(status)) return IoStatus::ok;
  for (const auto& [known, answer] : kStatusMappings)
    if (known == status) return answer;
  return IoStatus::error;
}
}  // namespace

void HMX_register_port_attach(HMXRegisterPort& port) {
  if (port.is_attached_) return;
  for (HMXBusChannel& channel : port.channels_) {
    channel.owner = &port;
    port.controller_.attachChannel(channel);
  }
  port.is_attached_ = true;
}

HMXBusChannel* HMXRegisterPort::find(u32 channel) {
  HMX_register_port_attach(*this);
  return channel < channels_.size() ? &channels_[channel] : nullptr;
}

void HMXRegisterPort::configure(u32 channel) {
  if (HMXBusChannel* const found = find(channel)) controller_.configureBus(*found, &found->bus_setup);
}
void HMXRegisterPort::apply_configuration(u32 channel, const scm_channel_config& configuration) {
  if (HMXBusChannel* const found = find(channel)) controller_.applyBusConfig(*found, &configuration);
}
void HMXRegisterPort::disable(u32 channel) {
  if (HMXBusChannel* const found = find(channel)) controller_.disableChannel(*found);
}
void HMXRegisterPort::enable(u32 channel, u32 trigger) {
  if (HMXBusChannel* const found = find(channel)) controller_.enableChannel(*found, trigger);
}
void HMXRegisterPort::setBuffers(u32 channel, std::span<std::byte> program, std::span<std::byte> results) {
  if (HMXBusChannel* const found = find(channel)) controller_.setBuffers(*found, program, results);
}
void HMXRegisterPort::startTriggered(u32 channel, HMXSequence sequence, u32 frames,
                                     RunLoopEventSource& source, u32 trigger) {
  if (HMXBusChannel* const found = find(channel))
    controller_.startTriggered(*found, sequence, frames, trigger, {HMX_register_port_complete, &source});
}
void HMXRegisterPort::stop(u32 channel) {
  if (HMXBusChannel* const found = find(channel)) controller_.stop(*found);
}
void HMXRegisterPort::recover(u32 channel) {
  if (HMXBusChannel* const found = find(channel)) controller_.recover(*found);
}

void HMXRegisterPort::set_frames_per_interrupt(u32 channel, u32 frames) {
  if (HMXBusChannel* const found = find(channel)) controller_.set_frames_per_interrupt(*found, frames);
}

bool HMXRegisterPort::is_pin_high(u32 channel) {
  const HMXBusChannel* const found = find(channel);
  u8 level = 0;
  if (found && found->pin_controller) ignore(found->pin_controller->get_level(found->pin, &level));
  return level;
}

void HMXRegisterPort::startOneShot(HMXSequence sequence, RunLoopEventSource& source) {
  if (HMXBusChannel* const found = find(kStreamChannel))
    controller_.startOneShot(*found, sequence, {HMX_register_port_complete, &source});
}
void HMXRegisterPort::start() {
  if (HMXBusChannel* const found = find(kStreamChannel)) controller_.start(*found);
}
bool HMXRegisterPort::fetchResult(HMXSequence sequence, std::span<std::byte> result, u64* time) {
  HMXBusChannel* const found = find(kStreamChannel);
  return found && controller_.fetchResult(*found, sequence, result, time);
}
void HMXRegisterPort::flush() {
  if (HMXBusChannel* const found = find(kStreamChannel)) controller_.flush(*found);
}

KSQ_status HMXRegisterPort::transfer(HMXSequence sequence, std::span<std::byte> result) {
  HMXBusChannel* const found = find(kRegisterAccessChannel);
  return found ? controller_.transfer(*found, sequence, result) : KSQ_ST_INVALID;
}

KSQ_status HMX_register_port_complete(void* event_source) {
  return _ksq_event_source_signal(static_cast<RunLoopEventSource*>(event_source));
}

IoStatus HMX_register_port_transfer(HMXRegisterPort& port, HMXSequence sequence,
                                    std::span<std::byte> result) {
  KSQ_status status = port.transfer(sequence, result);
  // A disturbance can hide a single answer. Without a second attempt at the start, the sensor would then be missing until
  // the image restarts.
  if (status == KSQ_ST_CHANNEL_FAILED) status = port.transfer(sequence, result);
  return to_io_status(status);
}

IoStatus HMX_register_read(HMXRegisterPort& port, u32 number, std::span<std::byte> buffer) {
  const HMXSequenceItem sequence[] = {set_read_address(number), read_bytes(buffer.size())};
  return HMX_register_port_transfer(port, sequence, buffer);
}

IoStatus HMX_register_write(HMXRegisterPort& port, u32 number, Bytes data) {
  const HMXSequenceItem sequence[] = {set_write_address(number), write_bytes(data)};
  return HMX_register_port_transfer(port, HMXSequence(sequence).first(data.empty() ? 1 : 2), {});
}
