// Converts objects to the fields of the records that calls transfer to the host.
#pragma once
#include "display/protocol/registry_calls.h"
#include "display/registry/containers.h"
#include "kit/objects/collections.h"

template <typename Value>
struct HostRecordField;

template <>
struct HostRecordField<OSBoolean> {
  using Type = u32;
  static void write(Type& field, const OSBoolean& value) { field = value.value; }
};
template <>
struct HostRecordField<OSNumber> {
  using Type = u64;
  static void write(Type& field, const OSNumber& value) { field = value.value; }
};
template <>
struct HostRecordField<ZLKNumber> {
  using Type = u64;
  static void write(Type& field, const ZLKNumber& value) { field = value.getValue(); }
};

// Encodes an array in the compact form (containers.h). Stops the image if the array does not fit into the field,
// because the host could never read it.
template <>
struct HostRecordField<OSArray> {
  using Type = EncodedArray;
  static void write(Type& field, const OSArray& value);
};
template <>
struct HostRecordField<OSDictionary> {
  using Type = EncodedObject;
  static void write(Type& field, const OSDictionary& value);
};

// Encodes an object in the format of the kit. If this fails, an error is logged.
template <>
struct HostRecordField<ZLKArray> {
  using Type = EncodedObject;
  static void write(Type& field, const ZLKObject& value);
};
template <>
struct HostRecordField<ZLKDictionary> : HostRecordField<ZLKArray> {};

inline const char* text_of(const char* text) { return text; }
inline const char* text_of(const OSString* string) { return string->text.c_str(); }
inline const char* text_of(const ZLKString* string) { return string->getCStringNoCopy(); }
template <typename Value>
concept Text = requires(const Value* value) {
  text_of(value);
};

// Converts a value to an object of the display library. Returns null if its type is not supported.
Ref<OSObject> to_display_object(const ZLKObject* object);
inline Ref<OSObject> to_display_object(const OSObject* object) { return const_cast<OSObject*>(object); }
inline Ref<OSObject> to_display_object(const char* text) { return OSString::withCString(text); }
