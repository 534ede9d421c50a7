// Small objects that represent values for the host's registry:
//
//   const auto limits = make<OSDictionary>();
//   limits->setObject("width", OSNumber::withNumber(396, 32));
//
// The host receives them in a compact form. A letter identifies the type, followed by a 4-byte number with the size of
// the content.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "common/writer.h"
#include "display/library/ref_counted.h"

class OSObject : public RefCounted {
 public:
  virtual void encode(Writer& output) const = 0;
};

class OSBoolean : public OSObject {
 public:
  explicit OSBoolean(bool value) : value(value) {}
  u32 type_tag() const override { return 'OSBO'; }
  void encode(Writer& output) const override;

  const bool value;
};

class OSNumber : public OSObject {
 public:
  static Ref<OSNumber> withNumber(u64 value, u32 width);  // `width` is the number of bits that are kept

  OSNumber(u64 value, u32 width) : value(value), width(width) {}
  u32 type_tag() const override { return 'OSNU'; }
  void encode(Writer& output) const override;

  const u64 value;
  const u32 width;
};

class OSString : public OSObject {
 public:
  static Ref<OSString> withCString(const char* text) { return make<OSString>(text); }

  explicit OSString(std::string text) : text(std::move(text)) {}
  u32 type_tag() const override { return 'OSST'; }
  void encode(Writer& output) const override;

  const std::string text;
};

class OSArray : public OSObject {
 public:
  u32 type_tag() const override { return 'OSAR'; }
  void encode(Writer& output) const override;

  void append(Ref<OSObject> object) { objects.push_back(std::move(object)); }

  std::vector<Ref<OSObject>> objects;
};

class OSDictionary : public OSObject {
 public:
  u32 type_tag() const override { return 'OSDI'; }
  void encode(Writer& output) const override;

  // Appends the object, even if the key already exists.
  void setObject(std::string key, Ref<OSObject> object) {
    entries.push_back({std::move(key), std::move(object)});
  }

  struct Entry {
    std::string key;
    Ref<OSObject> object;
  };
  std::vector<Entry> entries;
};

// Encode an object in the compact form that is described at the top of this file. Return the number of bytes written,
// or 0 if the buffer is too small. In this case, the buffer's content is not valid.
std::size_t OSEncodeObject(std::span<u8> buffer, const OSObject* object);
std::size_t OSEncodeDictionary(std::span<u8> buffer, const OSDictionary& dictionary);
std::size_t OSEncodeArray(std::span<u8> buffer, const OSArray& array);
std::size_t OSEncodeString(std::span<u8> buffer, const char* text, std::size_t length);
