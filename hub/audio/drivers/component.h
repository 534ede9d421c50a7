// A block of the audio hardware that is set up at run time. It is given a configuration, then configured, and switched on;
// another configuration has to wait until the first one is cleared, so that two users cannot spoil each other's. Whoever
// needs one finds it by its identifier and type.
//
// Blocks switch each other, from any thread; so all of them, and what is built of them, share one lock.
#pragma once
#include <span>

#include "common/bytes.h"
#include "common/io_status.h"
#include "common/reader.h"
#include "hub/audio/drivers/use_count.h"
#include "kernel/threads/lock.h"

using Bytes = std::span<const std::byte>;

extern _ksq_lock audio_drivers_lock;

class Component {
 public:
  constexpr Component(u32 id, u32 type) : id_(id), type_(type) {}
  Component(const Component&) = delete;

  // From then on it can be found. Of several with the same name, the last one is.
  IoStatus init();
  static IoStatus getComponent(u32 id, u32 type, Component*& found);
  static Component* getComponent(u32 id, u32 type);  // or null

  IoStatus setConfig(Bytes configuration);  // the same one again is fine
  IoStatus configure();                     // once, until it is taken back
  IoStatus deConfigure();
  IoStatus clearConfig();
  IoStatus reconfigure(Bytes configuration);  // whatever it had before
  IoStatus enable(bool on);
  IoStatus reset();

  // The power and the clocks around it. Counted.
  IoStatus powerEnable(bool on);

  // All that a user does to have it in its way, and to leave it. The last one takes the configuration along.
  IoStatus set_up(bool on, Bytes configuration);
  IoStatus use(bool on, Bytes configuration);             // and running
  IoStatus combinedEnable(bool on, Bytes configuration);  // with its power

  bool isValidConfig(Bytes configuration) const;
  bool isConfigMatch(Bytes configuration) const;
  bool isConfigSet() const { return state_ != State::unconfigured; }
  bool isConfigured() const { return state_ == State::configured; }
  bool isEnabled() const { return users_; }
  bool isPowered() const { return power_users_; }
  u32 id() const { return id_; }
  u32 type() const { return type_; }

 protected:
  ~Component() = default;

  // On while at least one user needs it; else it does what the last one wants.
  virtual bool is_counted() const { return false; }

  virtual std::span<std::byte> configuration() { return {}; }  // where it keeps it
  virtual bool accepts(Bytes) const { return true; }           // of a size that fits
  virtual bool matches(Bytes configuration) const;
  virtual IoStatus perform_init() { return IoStatus::ok; }
  virtual IoStatus perform_configure() { return IoStatus::ok; }
  virtual IoStatus perform_deconfigure() { return IoStatus::ok; }
  virtual IoStatus perform_clear_config() { return IoStatus::ok; }
  virtual IoStatus perform_enable(bool) { return IoStatus::ok; }
  virtual IoStatus perform_reset() { return IoStatus::ok; }
  virtual IoStatus perform_power(bool) { return IoStatus::not_running; }  // it has none of its own

 private:
  enum class State : u8 { unconfigured, has_configuration, configured };

  Bytes kept() const { return const_cast<Component*>(this)->configuration(); }

  const u32 id_, type_;
  State state_ = State::unconfigured;
  UseCount users_, power_users_;
  Component* next_ = nullptr;  // of all
};

// Names of blocks that there are many of: 'ltf0' to 'ltf9' and then 'lt10'; or 'mc0a', 'mc0b', 'mc1a'.
constexpr u32 numbered(u32 first, u32 tenth, u32 number) {
  return number < 10 ? first + number : tenth + number - 10;
}
constexpr u32 numbered_in_pairs(u32 first, u32 number) { return first + (number / 2 << 8) + number % 2; }

// One whose configuration is a record, perhaps with a first value that need not be set.
template <typename Configuration>
class ConfiguredComponent : public Component {
  static_assert(std::has_unique_object_representations_v<Configuration>, "it is compared in bytes");

 public:
  constexpr ConfiguredComponent(u32 id, u32 type, const Configuration& first = {})
      : Component(id, type), settings_(first) {}

 protected:
  virtual bool is_valid(const Configuration&) const { return true; }
  bool accepts(Bytes data) const override {
    return data.size() == sizeof(Configuration) && is_valid(Reader(data).read<Configuration>());
  }

  Configuration settings_;

 private:
  std::span<std::byte> configuration() final { return std::as_writable_bytes(std::span(&settings_, 1)); }
};
