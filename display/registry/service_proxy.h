// Represents a service of the host and its properties. Until the host's driver has started, written values are stored
// here, can be read back, and are sent later.
#pragma once
#include <array>
#include <optional>
#include <string>

#include "display/protocol/status.h"
#include "display/registry/containers.h"
#include "kernel/scheduler/lock.h"

class UPIOSvcProxy : public RefCounted {
 public:
  explicit UPIOSvcProxy(u32 service) : service(service) {}
  u32 type_tag() const override { return 'SVCP'; }

  // The kind of a number. Numbers of different kinds are independent, even if they have the same key.
  enum NumberKind : u32 { kUntyped, kU32, kU64, kBoolean };
  std::optional<u64> read(NumberKind kind, const char* key) const;
  void write(NumberKind kind, const char* key, u64 value);

  // Returns the data of a property; empty if there is none.
  std::vector<u8> get_property(const char* key) const;
  u32 set(const char* key, Ref<OSObject> object);  // returns the host's result
  // Replaces all stored objects. Only possible until the host's driver has started.
  GXVStatus set_all_properties(const OSDictionary& objects);
  u32 set_number(const char* key, u32 value);
  void remove(const char* key);

  u64 clock_rate(u32 index) const;
  GXVStatus request(u32 first, u32 second) const;
  GXVStatus exchange_value(u32 selector, u32* value) const;
  // Returns the host's identifier of an object, or zeros if it is unknown.
  std::array<u32, 6> find_object(u32 selector, u32 argument) const;

  void replay();  // sends the stored values; called when the host's driver has started

  const u32 service;

 private:
  struct StoredNumber {
    NumberKind kind;
    std::string key;
    u64 value;
  };
  void send(const StoredNumber& number) const;

  mutable _ksq_lock lock_;  // protects the stored values
  std::vector<StoredNumber> numbers_;
  std::vector<OSDictionary::Entry> objects_;
};
