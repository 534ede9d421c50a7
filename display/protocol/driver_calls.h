// What this firmware calls at the host's display driver.
#pragma once
#include <cstring>

#include "display/protocol/call.h"
#include "display/protocol/status.h"
#include "display/protocol/swap.h"

struct [[gnu::packed]] HostMemory {
  u64 address, length;
  u32 handle;  // 0: the host refuses
};
struct [[gnu::packed]] HostBuffer {
  u64 task;
  HostMemory memory;
};

// A name in the host's registry, and the services there that have names.
struct HostKey : std::array<char, 64> {
  HostKey(const char* name) : array{} { std::strncpy(data(), name, size() - 1); }
  HostKey() = default;
};
using HostData = std::array<u8, 3072>;
using HostPiece = std::array<u8, 4096>;  // of its memory

namespace driver_calls {
// Start
inline constexpr Call<'D598', void()> connected;
inline constexpr Call<'D100', void()> services_known;
inline constexpr Call<'D117', bool()> may_start;
inline constexpr Call<'D119', u32()> started;
// What the compensators live on: the power unit's temperatures, and with them what the factory has measured.
inline constexpr Call<'D206', u32()> has_temperatures;
inline constexpr Call<'D207', u32()> send_calibration;

// Functions of services: bound once, then called by their handle. An asynchronous binding has a number until the host
// calls back.
inline constexpr Call<'D500', u32(u32 service, HostKey name, u32 function, u32 is_asynchronous)>
    bind_function;
inline constexpr Call<'D501', u32(u32 handle)> release_function;
inline constexpr Call<'D502', HostCode(u32 handle, u64 argument, u64 input, u64 result)> call_function;

inline constexpr Call<'D203', bool()> takes_burn_in_statistics;
inline constexpr Call<'D204', u32()> screen_space;  // ScreenSpace, of the picture
inline constexpr Call<'D575', HostCode(Out<u32> divisor)>
    scale_divisor;  // of the display's size for its clients

// The host knows what the pipe can show; whether that will do.
inline constexpr Call<'D000', u32()> limits_known;
inline constexpr Call<'D001', u32()> limits_accepted;

// The panel's supply voltage, which the host measures: from when to when, in ticks
inline constexpr Call<'D003', HostCode()> prepare_vsh_measurement;
inline constexpr Call<'D004',
                      HostCode(u64 begin, u64 end, bool has_no_begin, bool has_no_end, Out<u32> average)>
    measure_vsh;

// A runtime property has another value now.
inline constexpr Call<'D300', void(u32 id, u32 value)> property_changed;

// Memory
inline constexpr Call<'D451', HostBuffer(u32 options, u64 capacity, u32 alignment, u32)> allocate_buffer;
inline constexpr Call<'D452', HostMemory(u64 address, u64 length, u32 options, u32)> map_physical;
inline constexpr Call<'D453', HostMemory(u64 address, u64 length, u32 access, u32 options, u64)>
    with_address_range;
// Before the memory is used, and afterwards
inline constexpr Call<'D454', HostCode(u32 handle, u32)> prepare_memory;
inline constexpr Call<'D455', HostCode(u32 handle, u32)> complete_memory;
inline constexpr Call<'D456', u32(u32 handle)> release_memory;
inline constexpr Call<'D201', HostCode(u32 handle, u32, u8 flags, bool has_no_handle, Out<u64> mapping,
                                       Out<u64> address)>
    map_for_device;
inline constexpr Call<'D202', void(u64 handle, u64 mapping, u64 address, u32)> unmap_for_device;
// Without lending it; 0: that is not possible.
inline constexpr Call<'D205', u16(u64 address, u32 length, HostPiece& piece)> read_memory;

// Swaps
inline constexpr Call<'D581', void(u32 low, bool, u32 high, bool is_given)> completion_value;
inline constexpr Call<'D585', void(const std::array<u8, 24>& record)> swap_flushed;
inline constexpr Call<'D589', void(const SwapDone& done)> swap_done;
inline constexpr Call<'D590', std::array<u32, SwapsDone::kMost>(const SwapsDone& done)> swaps_done;
inline constexpr Call<'D591', void(u32 swap_id, bool is_shown, u32 intent, u32 width, u32 height)>
    own_swap_done;
inline constexpr Call<'D592', void(u32 swap_id)> swap_dropped;
inline constexpr Call<'D595', void(bool keeps)> keeps_on_screen;

// The default framebuffer, which the host allocates
inline constexpr Call<'D582', bool(u32 width, u32 height)> allocate_default_framebuffer;
inline constexpr Call<'D596', bool()> has_default_framebuffer;

// What only the host understands
inline constexpr Call<'D571', void(ClientContext* context)> exchange_client_context;
inline constexpr Call<'D572', void(ClientContext* context)> exchange_client_context_2;
inline constexpr Call<'D573', HostCode(u32, u32)> host_status_request;
inline constexpr Call<'D576', void(u64 value)> publish_client_value;  // a display is plugged in, or not
inline constexpr Call<'D578', u32(u32)> host_value_request;
inline constexpr Call<'D579', void()> host_notify_D579;
inline constexpr Call<'D580', void()> host_notify_D580;

// The framebuffer's state as an object in memory; the argument is the one with which the host has asked for it.
inline constexpr Call<'D583', bool(u64 argument, u64 address, u32 length, bool has_failed)> debug_information;

// Clients and power
inline constexpr Call<'D574', u32(u32 is_on)> display_power;
inline constexpr Call<'D577', void(bool has_timings, bool is_visible)> display_state;
inline constexpr Call<'D118', bool()> lights_panel;  // the host, and not this firmware
inline constexpr Call<'D593', void(bool is_lit)> panel_is_lit;
inline constexpr Call<'D584', void()> blanked;
inline constexpr Call<'D588', void()> no_clients_step;
inline constexpr Call<'D594', void(u32 one)> no_clients_handled;
inline constexpr Call<'D597', bool()> stays_lit;
}  // namespace driver_calls
