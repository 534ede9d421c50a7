#include "host/display/driver.h"

#include <algorithm>
#include <utility>

#include "display/protocol/registry_calls.h"
#include "host/display/boot_loader.h"
#include "host/text.h"

namespace host {

DisplayDriver::DisplayDriver(Session& session, BootLoader& boot_loader)
    : session(session),
      panel_history(link, [this](u64 handle) { return provided_memory_.at(static_cast<u32>(handle)); }),
      burn_in(BurnInHost::Transport{std::bind_front(&DisplayDriver::get_block, this),
                                    std::bind_front(&DisplayDriver::set_block, this),
                                    [this] { this->session.run_for(soc::kMillisecond); }}),
      boot_loader_(boot_loader) {
  // Answers to calls while the display starts
  link.answer(driver_calls::connected, [] {});
  link.answer(driver_calls::services_known, [] {});
  link.answer(driver_calls::may_start, [] { return true; });
  link.answer(driver_calls::started, [] { return u32{0}; });
  link.answer(driver_calls::has_temperatures, [] { return u32{0}; });
  link.answer(driver_calls::screen_space, [] { return u32{2}; });  // Display P3
  link.answer(driver_calls::read_data,
              [this](u32 service, const HostRegistryKey& key, u32, u32, HostPropertyData& data) {
                const auto& known = service == kProductServiceCode ? product : provider;
                const auto found = known.find(key.data());
                if (found == known.end()) return u32{0};
                std::copy_n(found->second.begin(), std::min(found->second.size(), data.size()), data.begin());
                return static_cast<u32>(found->second.size());
              });
  link.answer(driver_calls::bind_function, [](u32, const HostRegistryKey&, u32, u32) { return u32{0}; });
  link.answer(driver_calls::get_scale_divisor, [](Out<u32> divisor) {
    if (divisor.to) *divisor.to = 1;
    return CallStatus();
  });
  link.answer(driver_calls::set_number,
              [this](const HostRegistryKey& key, u32 value) { numbers[key.data()] = value; });
  link.answer(driver_calls::brightness_scale, [this](u32 scale) { numbers["Brightness_Scale"] = scale; });
  link.answer(driver_calls::limits_published, [] { return u32{1}; });
  link.answer(driver_calls::limits_accepted, [] { return u32{1}; });
  link.answer(driver_calls::set_boolean,
              [this](const HostRegistryKey& key, u32 value) { numbers[key.data()] = value; });
  link.answer(driver_calls::remove_number, [this](const HostRegistryKey& key) {
    numbers.erase(key.data());
    registry.shown.erase(key.data());
  });
  link.answer(driver_calls::property_changed, [this](u32 id, u32 value) { properties[id] = value; });

  link.answer(driver_calls::prepare_vsh_measurement, [] { return CallStatus(); });
  link.answer(driver_calls::measure_vsh, [](u64, u64, bool, bool, Out<u32>) { return CallStatus(); });

  link.answer(driver_calls::takes_burn_in_statistics, [] { return true; });

  // Memory for the firmware
  link.answer(driver_calls::allocate_buffer, [this](u32, u64 capacity, u32, u32) {
    const u32 handle = provided_memory_.empty() ? 1 : provided_memory_.rbegin()->first + 1;
    const Buffer buffer = this->session.memory.allocate(capacity);
    provided_memory_[handle] = buffer;
    return HostBuffer{0, {buffer.address, capacity, handle}};
  });
  link.answer(driver_calls::prepare_memory, [](u32, u32) { return CallStatus(); });
  link.answer(driver_calls::complete_memory, [](u32, u32) { return CallStatus(); });
  // Handle of memory that was not allocated for the firmware, so releasing it has no effect.
  constexpr u32 kOwnMemory = ~0u;
  link.answer(driver_calls::with_address_range, [this](u64 address, u64 length, u32, u32, u64) {
    const bool is_memory = !this->session.memory.at(address, length).bytes.empty();
    return is_memory ? HostMemory{address, length, kOwnMemory} : HostMemory{};
  });
  link.answer(driver_calls::release_memory, [this](u32 handle) {
    if (handle == kOwnMemory) return u32{0};
    this->session.memory.release(provided_memory_.at(handle));
    provided_memory_.erase(handle);
    return u32{0};
  });
  link.answer(driver_calls::map_for_device,
              [this](u32 handle, u32, u8, bool, Out<u64> mapping, Out<u64> address) {
                *mapping.to = handle;
                *address.to = provided_memory_.at(handle).address;
                return CallStatus();
              });
  link.answer(driver_calls::unmap_for_device, [](u64, u64, u64, u32) {});
  link.answer(driver_calls::read_memory, [this](u64 address, u32 length, HostMemoryChunk& piece) {
    const Buffer memory = this->session.memory.at(address, length);
    if (memory.bytes.size() < length) return u16{0};
    std::memcpy(piece.data(), memory.bytes.data(), length);
    return u16{1};
  });

  link.answer(driver_calls::debug_information, [](u64, u64, u32, bool) { return true; });

  // Reports about swaps
  link.answer(driver_calls::swap_done,
              [this](const SwapCompletion& done) { complete(done.swap_id, done.is_shown); });
  link.answer(driver_calls::swaps_done, [this](const SwapCompletionBatch& done) {
    for (u32 i = 0; i < done.count; ++i) complete(done.swap_ids[i], true);
    return done.swap_ids;
  });
  link.answer(driver_calls::swap_dropped, [this](u32 swap_id) { complete(swap_id, false); });
  link.answer(driver_calls::own_swap_done, [](u32, bool, u32, u32, u32) {});
  link.answer(driver_calls::swap_flushed, [](const SwapFlushRecord&) {});
  link.answer(driver_calls::completion_value, [](u32, bool, u32, bool) {});
  link.answer(driver_calls::keeps_frame_on_screen, [](bool) {});

  // This host has no default framebuffer.
  link.answer(driver_calls::alloc_default_framebuffer, [](u32, u32) { return false; });
  link.answer(driver_calls::has_default_framebuffer, [] { return false; });

  // Reports about clients and power
  link.answer(driver_calls::notify_host_value, [](u32) { return u32{0}; });
  link.answer(driver_calls::publish_two_flags, [this](bool has_timings, bool visible) {
    is_on = has_timings;
    is_visible = visible;
  });
  link.answer(driver_calls::publish_client_value,
              [this](u64 is_connected) { plug_events.push_back(is_connected != 0); });
  link.answer(driver_calls::lights_panel, [] { return false; });
  link.answer(driver_calls::panel_is_lit, [this](bool is_lit) { light_on_count += is_lit; });
  link.answer(driver_calls::blanked, [] {});
  link.answer(driver_calls::notify_no_clients, [] {});
  link.answer(driver_calls::no_clients_handled, [](u32) {});
  link.answer(driver_calls::stays_lit, [] { return false; });
}

void DisplayDriver::complete(u32 swap_id, bool is_shown) {
  if (!completions.try_emplace(swap_id, is_shown, session.chip.core.now()).second)
    throw std::runtime_error(print("the display reports the completion of swap %u twice", swap_id));
}

void DisplayDriver::switch_power(bool on) {
  u32 level;
  link.call(host_calls::set_power_state_gated, on, false, Out<u32>{&level});
}

void DisplayDriver::enable(bool on) {
  u32 level;
  link.call(host_calls::set_power_state_gated, on, true, Out<u32>{&level});
}

void DisplayDriver::connect() {
  ignore(boot_loader_.start_display());
  link.open();
  if (!link.call(host_calls::start_tarmac_gated))
    throw std::runtime_error("the display does not accept the host's driver");
}

void DisplayDriver::reset_connection() {
  link.reset_connection();
  for (const auto& [handle, memory] : std::exchange(provided_memory_, {})) session.memory.release(memory);
  completions.clear();
  properties.clear();
  numbers.clear();
  registry.shown.clear();
  due = 0;
}

void DisplayDriver::restart_display() {
  link.call(host_calls::stop);
  connect_host_driver();
}

void DisplayDriver::connect_host_driver() {
  if (!link.call(host_calls::start_tarmac_gated))
    throw std::runtime_error("the display does not accept the host's driver again");
  enable(true);
  switch_power(true);
}

void DisplayDriver::take_over_after_crash() {
  completions.clear();
  link.reopen();
  connect_host_driver();
}

CallStatus DisplayDriver::get_block(u32 type, std::span<const u64> parameters, std::span<u8> record) {
  BlockHeader header{};
  std::ranges::copy(parameters, header.begin());
  PipeBlockRecord bytes{};
  const CallStatus code = link.call(host_calls::get_block, 0, type, 0, header,
                                    static_cast<u32>(parameters.size()), record.size(), bytes);
  std::ranges::copy_n(bytes.begin(), static_cast<s64>(record.size()), record.begin());
  return code;
}

void DisplayDriver::start_burn_in_tracking(std::span<const u32> history) {
  if (!link.call(host_calls::late_init_tarmac))
    throw std::runtime_error("the display refuses to start burn-in compensation");
  // Reports that the host is ready; the firmware may read the panel's history during this call.
  link.call(host_calls::forward_query, 1, 0);
  if (burn_in.send_history(history) != CallStatus() || !burn_in.wait_until_idle())
    throw std::runtime_error("the display refuses the panel's history, or does not finish processing it");
}

void DisplayDriver::recalculate_burn_in_compensation() {
  if (link.call(host_calls::request_update) != CallStatus() || !burn_in.wait_until_idle())
    throw std::runtime_error("the display does not renew the panel's compensation");
}

Surface DisplayDriver::allocate(u32 width, u32 height) {
  constexpr u32 kRowAlignment = 64, kPixel = 4;
  constexpr u8 kPanelColours = 12;
  const u32 row = (width * kPixel + kRowAlignment - 1) / kRowAlignment * kRowAlignment;
  return {.memory = session.memory.allocate(u64{row} * height),
          .description = {.format = 'BGRA',
                          .colour_space = kPanelColours,
                          .bytes_per_row = row,
                          .bytes_per_element = kPixel,
                          .width = width,
                          .height = height,
                          .size = row * height,
                          .id = ++surfaces_}};
}

u32 DisplayDriver::start_swap() {
  u32 id = 0;
  SwapClient context{};
  link.call(host_calls::swap_start, &id, &context);
  ++started_swaps;
  return id;
}

CallStatus DisplayDriver::submit(u32 swap_id, const std::vector<Layer>& layers, u32 background,
                                 const Rectangle& changed) {
  return submit({.presentation_time = due,
                 .swap_id = swap_id,
                 .enabled = kSwapHasBackgroundColour,
                 .colour = background,
                 .active_region = changed,
                 .has_active_region = !changed.is_empty()},
                layers);
}

CallStatus DisplayDriver::submit(GXVSwap swap, const std::vector<Layer>& layers) {
  u32 unready = 0;
  const HostSurface* surfaces[kSwapLayerCount]{};
  std::array<u64, kSwapLayerCount> addresses{};
  for (u32 i = 0; i < layers.size(); ++i) {
    const auto& [surface, source, destination, rotation, is_removed, is_ready] = layers[i];
    if (is_removed) swap.enabled |= 1 << i;
    if (!surface.description.format) continue;
    const Rectangle whole{0, 0, surface.description.width, surface.description.height};
    swap.enabled |= 1 << i;
    swap.surface_ids[i] = surface.description.id;
    swap.source[i] = source.is_empty() ? whole : source;
    swap.destination[i] = destination.is_empty() ? whole : destination;
    swap.rotation[i] = rotation;
    unready |= u32{!is_ready} << i;
    surfaces[i] = &surface.description;
    addresses[i] = surface.memory.address;
  }
  swap.completed = swap.enabled & kSwapLayerMask & ~unready;
  bool is_over = false;
  const CallStatus code = link.call(host_calls::swap_submit_pyx, &swap, surfaces[0], surfaces[1], surfaces[2],
                                    surfaces[3], addresses, false, 0.0, 0, Out<bool>{&is_over});
  if (is_over) complete(swap.swap_id, false);
  return code;
}

u32 DisplayDriver::show(const std::vector<Layer>& layers, u32 background, const Rectangle& changed) {
  const u32 id = start_swap();
  if (const CallStatus refusal = submit(id, layers, background, changed); refusal != CallStatus()) {
    link.call(host_calls::cancel_temp_swap, id);
    throw std::runtime_error(print("the display refuses swap %u with code %u", id, refusal.code));
  }
  return id;
}

const DisplayDriver::Completion& DisplayDriver::wait(u32 swap_id, soc::Time timeout) {
  if (!session.run_until([&] { return completions.contains(swap_id); }, timeout))
    throw std::runtime_error(
        print("swap %u is not completed within %s s", swap_id, seconds(timeout).c_str()));
  return completions.at(swap_id);
}

}  // namespace host
