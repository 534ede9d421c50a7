// The calls for the host's registry, which contains properties of the display and of other services.
#pragma once
#include "display/protocol/driver_calls.h"

// Objects that the host stores in its registry. An array is in the compact form of registry/containers.h. Other objects
// may also be in the format of the kit, which needs more space.
using EncodedArray = std::array<u8, 1024>;
using EncodedObject = std::array<u8, 4096>;
using AvPropertyChunk = std::array<u8, 4096>;
using ConfigValues = std::array<u32, 8>;

// The type of a field as a parameter of a call. Large fields are passed by reference, so that they are not copied.
template <typename Field>
using HostRecordFieldParameter =
    std::conditional_t<(sizeof(Field) > sizeof(HostRegistryKey)), const Field&, Field>;

constexpr u32 kProviderServiceCode = 'PROV', kProductServiceCode = 'PROD', kPowerUnitServiceCode = 'PMUS',
              kFramebufferServiceCode = 'GXVQ', kMemoryServiceCode = 'NVRM';

namespace driver_calls {
// These calls return whether the host has a service.
inline constexpr Call<'D107', bool()> has_provider_service;
inline constexpr Call<'D108', bool()> has_product_service;
inline constexpr Call<'D109', bool()> has_power_unit_service;
inline constexpr Call<'D110', bool()> has_framebuffer_service;
// The same call as has_framebuffer_service. If the host has the service, its answer is the default row size.
inline constexpr Call<'D110', u32()> default_stride;
inline constexpr Call<'D111', bool()> has_backlight_service;
inline constexpr Call<'D112', bool()> has_memory_service;

// Read and write properties of a service. `read_data` returns the size of the data in bytes. `read_u64` and `read_u32`
// return a status: 0 if `value` now contains the number, otherwise the property does not exist. Their input
// `is_missing` would be 1 if the caller needed only the status; it is always 0.
//
// Each kind of number has its own call (`UPIOSvcProxy::NumberKind`): `write_plain` writes a kUntyped number,
// `write_u32` a kU32, `write_u64` a kU64 and `write_flag` a kBoolean.
inline constexpr Call<'D400',
                      u32(u32 service, HostRegistryKey key, u32 capacity, u32, HostPropertyData& data)>
    read_data;
inline constexpr Call<'D401', u32(u32 service, HostRegistryKey key, InOut<u64> value, u32 is_missing)>
    read_u64;
inline constexpr Call<'D402', void(u32 service, HostRegistryKey key, u64 value)> write_u64;
inline constexpr Call<'D404', void(u32 service, HostRegistryKey key, u32 value)> write_u32;
inline constexpr Call<'D405', u32(u32 service, HostRegistryKey key, InOut<u32> value, u32 is_missing)>
    read_u32;
inline constexpr Call<'D406', void(u32 service, HostRegistryKey key, u32 value)> write_plain;
inline constexpr Call<'D407', void(u32 service, HostRegistryKey key, u32 value)> write_flag;

// Call functions of a service that do not access properties, for example to read the rate of a clock.
inline constexpr Call<'D408', u64(u32 service, u32 index)> clock_rate;
inline constexpr Call<'D409', CallStatus(u32 service, u32, u32)> request_service;
inline constexpr Call<'D410', CallStatus(u32 service, u32 selector, InOut<u32> value, u32 is_missing, u32)>
    exchange_with_service;
inline constexpr Call<'D411', std::array<u32, 6>(u32 service, u32 selector, u32 argument, u32)> find_object;

// Publish an object under a key, in the registry entry of the display or of a service. If `is_missing` is set, the key
// gets no value.
template <u32 code, typename Field>
inline constexpr Call<code, u32(HostRegistryKey key, Field value, u32 is_missing)> publish_object{};
template <u32 code, typename Field>
inline constexpr Call<code, u32(u32 service, HostRegistryKey key, Field value, u32 is_missing)>
    write_object{};
template <u32 code>
inline constexpr Call<code, u32(HostRegistryKey key, HostRegistryKey text)> publish_text{};
template <u32 code>
inline constexpr Call<code, u32(u32 service, HostRegistryKey key, HostRegistryKey text)> write_text{};
inline constexpr Call<'D422', u32(u32 service, HostRegistryKey key, u32 value)> write_named_number;
inline constexpr Call<'D423', void(u32 service, HostRegistryKey key)> remove_object;
inline constexpr Call<'D569', u32(HostRegistryKey key, u32 value)> publish_number;
inline constexpr Call<'D570', CallStatus(const EncodedObject& dictionary, u32 is_missing)> publish_dictionary;

// The following calls transfer values of the display itself, not those of the host's services.
// D211 reports the brightness of the panel relative to the brightness that the host has requested, as a 16.16 number.
// It ignores limits such as `blNitsCap`.
inline constexpr Call<'D211', void(u32 scale)> brightness_scale;
inline constexpr Call<'D102', void(HostRegistryKey key, u32 value)> set_number;
inline constexpr Call<'D103', void(HostRegistryKey key, u32 value)> set_boolean;
inline constexpr Call<'D105', u32()> display_number;
inline constexpr Call<'D106', void(HostRegistryKey key)> remove_number;
// These three calls publish a property of the display, serialized by the kit. The first one announces the number of
// bytes plus 1, the second one transfers the bytes in pieces, and the third one contains the key.
inline constexpr Call<'D123', bool(u32 length)> start_av_property;
inline constexpr Call<'D124', bool(const AvPropertyChunk& piece, u32 offset, u32 length)> add_to_av_property;
inline constexpr Call<'D125', bool(HostRegistryKey key)> end_av_property;

// Reads a property of the display's configuration that consists of up to eight numbers. Bit 0 of the result is set if
// the property exists.
inline constexpr Call<'D121', u32(HostRegistryKey key, u32 count, InOut<ConfigValues> values)>
    read_config_values;
}  // namespace driver_calls
