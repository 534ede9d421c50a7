#include "display/registry/containers.h"

namespace {
void encode_header(Writer& output, char kind, std::size_t count) {
  output.write(kind);
  output.write(static_cast<u32>(count));
}
void encode_text(Writer& output, std::string_view text) {
  encode_header(output, 's', text.size() + 1);
  output.write(text.data(), text.size());
  output.write('\0');
}
// Encodes an element of a container. Fails if the element is null.
void encode_element(Writer& output, const Ref<OSObject>& object) {
  if (object) object->encode(output);
  // Marks the whole output as failed, by writing more bytes than there is space for.
  else
    output.write(output.free_space().data(), output.remaining() + 1);
}
template <typename Encode>
std::size_t encode_into(std::span<u8> buffer, Encode encode) {
  Writer output(buffer);
  encode(output);
  return output.fits() ? output.used() : 0;
}
}  // namespace

void OSBoolean::encode(Writer& output) const {
  output.write('b');
  output.write(value);
}

Ref<OSNumber> OSNumber::withNumber(u64 value, u32 width) {
  return make<OSNumber>(width < 64 ? value & ((u64{1} << width) - 1) : value, width);
}
void OSNumber::encode(Writer& output) const {
  output.write('n');
  output.write(value);
}

void OSString::encode(Writer& output) const { encode_text(output, text); }

void OSArray::encode(Writer& output) const {
  encode_header(output, 'a', objects.size());
  for (const auto& object : objects) encode_element(output, object);
}

void OSDictionary::encode(Writer& output) const {
  encode_header(output, 'd', entries.size());
  for (const auto& [key, object] : entries) {
    encode_text(output, key);
    encode_element(output, object);
  }
}

std::size_t OSEncodeObject(std::span<u8> buffer, const OSObject* object) {
  return object ? encode_into(buffer, [&](Writer& output) { object->encode(output); }) : 0;
}
std::size_t OSEncodeDictionary(std::span<u8> buffer, const OSDictionary& dictionary) {
  return OSEncodeObject(buffer, &dictionary);
}
std::size_t OSEncodeArray(std::span<u8> buffer, const OSArray& array) {
  return OSEncodeObject(buffer, &array);
}
std::size_t OSEncodeString(std::span<u8> buffer, const char* text, std::size_t length) {
  return encode_into(buffer, [&](Writer& output) { encode_text(output, {text, length}); });
}
