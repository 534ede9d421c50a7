// A service that lives on the host, and its properties. What is written before the host's driver is there, is read back
// from here meanwhile, and told when it is.
#pragma once
#include <array>
#include <optional>
#include <string>

#include "display/protocol/status.h"
#include "display/registry/containers.h"
#include "kernel/threads/lock.h"

class UPIOSvcProxy : public RefCounted {
 public:
  explicit UPIOSvcProxy(u32 service) : service(service) {}
  u32 type_tag() const override { return 'SVCP'; }

  // Figures are of kinds that do not meet: another one under the same key is another figure.
  enum Kind : u32 { kPlain, kWord, kLongWord, kFlag };
  std::optional<u64> read(Kind kind, const char* key) const;
  void write(Kind kind, const char* key, u64 value);

  std::vector<u8> get_property(const char* key) const;  // its bytes; empty: there is none
  u32 set(const char* key, Ref<OSObject> object);       // gives the host's answer
  GXVStatus set_all(const OSDictionary& objects);       // until the driver is there; instead of all others
  u32 set_figure(const char* key, u32 value);
  void remove(const char* key);

  u64 clock_rate(u32 index) const;
  GXVStatus request(u32 first, u32 second) const;
  GXVStatus exchange(u32 selector, u32* value) const;
  // How the host knows it. Zeros: it does not.
  std::array<u32, 6> find_object(u32 selector, u32 argument) const;

  void replay();  // the driver is there

  const u32 service;

 private:
  struct Figure {
    Kind kind;
    std::string key;
    u64 value;
  };
  void tell(const Figure& figure) const;

  mutable _ksq_lock lock_;  // guards what waits for the driver, in the order in which it came
  std::vector<Figure> figures_;
  std::vector<OSDictionary::Entry> objects_;
};
