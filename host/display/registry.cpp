#include "host/display/registry.h"

#include <algorithm>

#include "common/reader.h"
#include "display/protocol/registry_calls.h"

namespace host {
namespace {
Property read_compact_property(Reader& reader) {
  Property object{};
  const auto read_members = [&](PropertyType type, u32 count) {
    object.type = type;
    for (u32 i = 0; i < count && !reader.failed(); ++i)
      object.members.push_back(read_compact_property(reader));
  };
  switch (reader.read<char>()) {
    case 'b':
      object.type = kPropertyBoolean;
      object.number = reader.read<u8>();
      break;
    case 'n':
      object.type = kPropertyNumber;
      object.number = reader.read<u64>();
      break;
    case 's': {
      object.type = kPropertyString;
      const auto text = reader.read_bytes(reader.read<u32>());
      object.text = reinterpret_cast<const char*>(text.data());
      break;
    }
    case 'a': read_members(kPropertyArray, reader.read<u32>()); break;
    case 'd': read_members(kPropertyDictionary, 2 * reader.read<u32>()); break;
    default: throw std::runtime_error("a compact object has an unknown type");
  }
  return object;
}

Property to_property(u64 number) { return {.type = kPropertyNumber, .number = number}; }
Property to_property(u32 number) { return {.type = kPropertyBoolean, .number = number}; }
Property to_property(const HostRegistryKey& text) { return {.type = kPropertyString, .text = text.data()}; }
Property to_property(const auto& encoded) {
  const auto bytes = std::as_bytes(std::span(encoded));
  const bool is_kits = Reader(bytes).read<u32>() == kPropertySignature;
  return is_kits ? read_property(bytes, true) : read_compact_object(bytes);
}
}  // namespace

Property read_compact_object(std::span<const std::byte> bytes) {
  Reader reader(bytes);
  Property object = read_compact_property(reader);
  if (reader.failed())
    throw std::runtime_error("a compact object is longer than its record of " + std::to_string(bytes.size()) +
                             " bytes");
  return object;
}

template <u32 code, typename Field>
void DisplayRegistry::register_object_call_handlers(DisplayLink& link) {
  const auto show = [this](const HostRegistryKey& key, const auto& field, bool is_missing) {
    if (is_missing)
      shown.erase(key.data());
    else
      shown[key.data()] = to_property(field);
    return u32{1};
  };
  constexpr bool has_service = code < 'D500';
  if constexpr (std::is_same_v<Field, HostRegistryKey>) {
    if constexpr (has_service)
      link.answer(driver_calls::write_text<code>,
                  [=](u32, const HostRegistryKey& key, const HostRegistryKey& text) {
                    return show(key, text, false);
                  });
    else
      link.answer(
          driver_calls::publish_text<code>,
          [=](const HostRegistryKey& key, const HostRegistryKey& text) { return show(key, text, false); });
  } else if constexpr (has_service) {
    link.answer(driver_calls::write_object<code, HostRecordFieldParameter<Field>>,
                [=](u32, const HostRegistryKey& key, const Field& field, u32 missing) {
                  return show(key, field, missing);
                });
  } else {
    link.answer(driver_calls::publish_object<code, HostRecordFieldParameter<Field>>,
                [=](const HostRegistryKey& key, const Field& field, u32 missing) {
                  return show(key, field, missing);
                });
  }
}

DisplayRegistry::DisplayRegistry(DisplayLink& link) {
  // Registers answers for all calls that publish an object. In each list, the calls for properties of the display come
  // first, then the calls for properties of services.
  const auto register_all = [&]<u32... codes, typename Field>(std::integer_sequence<u32, codes...>, Field) {
    (register_object_call_handlers<codes, Field>(link), ...);
  };
  register_all(std::integer_sequence<u32, 'D550', 'D559', 'D412', 'D417'>(), EncodedArray{});
  register_all(std::integer_sequence<u32, 'D551', 'D552', 'D553', 'D560', 'D561', 'D562', 'D413', 'D418'>(),
               EncodedObject{});
  register_all(std::integer_sequence<u32, 'D554', 'D555', 'D563', 'D564', 'D414', 'D419'>(), u64{});
  register_all(std::integer_sequence<u32, 'D556', 'D565', 'D415', 'D420'>(), u32{});
  register_all(std::integer_sequence<u32, 'D557', 'D558', 'D566', 'D567', 'D568', 'D416', 'D421'>(),
               HostRegistryKey{});
  link.answer(driver_calls::remove_object,
              [this](u32, const HostRegistryKey& key) { shown.erase(key.data()); });
  link.answer(driver_calls::publish_number, [this](const HostRegistryKey& key, u32 value) {
    shown[key.data()] = to_property(u64{value});
    return u32{1};
  });
  register_number_property_calls(link);
  register_av_property_calls(link);

  link.answer(driver_calls::has_provider_service, [] { return true; });
  link.answer(driver_calls::has_product_service, [] { return true; });
  link.answer(driver_calls::has_power_unit_service, [] { return true; });
  link.answer(driver_calls::default_stride, [] { return u32{64}; });
  link.answer(driver_calls::clock_rate, [this](u32, u32 index) { return clocks.at(index); });
  link.answer(driver_calls::has_backlight_service, [] { return false; });
  link.answer(driver_calls::has_memory_service, [] { return false; });
  link.answer(driver_calls::read_config_values,
              [this](const HostRegistryKey& key, u32 count, InOut<ConfigValues> values) {
                const auto found = node.find(key.data());
                if (found == node.end()) return u32{0};
                std::ranges::copy_n(found->second.begin(), std::min<std::size_t>(count, found->second.size()),
                                    values.to->begin());
                return u32{1};
              });
}

void DisplayRegistry::register_av_property_calls(DisplayLink& link) {
  link.answer(driver_calls::start_av_property, [this](u32 length) {
    av_property_.assign(length, std::byte{});
    return true;
  });
  link.answer(driver_calls::add_to_av_property, [this](const AvPropertyChunk& piece, u32 offset, u32 length) {
    if (length > piece.size() || u64{offset} + length > av_property_.size()) return false;
    std::memcpy(av_property_.data() + offset, piece.data(), length);
    return true;
  });
  link.answer(driver_calls::end_av_property, [this](const HostRegistryKey& key) {
    shown[key.data()] = read_property(av_property_, true);
    return true;
  });
}

void DisplayRegistry::register_number_property_calls(DisplayLink& link) {
  static constexpr u32 kMissing = 1;
  const auto read = [this](u32 service, const HostRegistryKey& key, auto value, u32) {
    const auto found = numbers.find({service, key.data()});
    if (found == numbers.end()) return kMissing;
    *value.to = static_cast<std::remove_pointer_t<decltype(value.to)>>(found->second);
    return u32{0};
  };
  const auto write = [this](u32 service, const HostRegistryKey& key, u64 value) {
    numbers[{service, key.data()}] = value;
  };
  link.answer(driver_calls::read_u32, read);
  link.answer(driver_calls::read_u64, read);
  link.answer(driver_calls::write_plain, write);
  link.answer(driver_calls::write_u32, write);
  link.answer(driver_calls::write_u64, write);
  link.answer(driver_calls::write_flag, write);
}

void DisplayRegistry::set_frame_timing() {
  node["frame-duration-nclks"] = {kFramePeriod};
  node["swmpr-t-nclks"] = {1000};  // delay of the panel's link, in ticks
}

}  // namespace host
