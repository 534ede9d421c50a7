// A block of the audio hardware that is configured at run time: setConfig(), configure(), then enable(). A different
// configuration is refused until the current one is cleared, so that users cannot overwrite the configurations of each
// other. Clients find a component by its identifier and type.
//
// Components can be used from any thread; they and everything built on them share one lock.
#pragma once
#include <span>

#include "common/bytes.h"
#include "common/io_status.h"
#include "common/reader.h"
#include "hub/audio/drivers/use_count.h"
#include "kernel/scheduler/lock.h"

using Bytes = std::span<const std::byte>;

extern _ksq_lock audio_drivers_lock;

class Component {
 public:
  constexpr Component(u32 id, u32 type) : id_(id), type_(type) {}
  Component(const Component&) = delete;

  // Makes the component available to getComponent(). If several components have the same `id` and `type`,
  // getComponent() returns the one that was initialized last.
  IoStatus init();
  static IoStatus getComponent(u32 id, u32 type, Component*& found);
  static Component* getComponent(u32 id, u32 type);  // null if there is none

  IoStatus setConfig(Bytes configuration);  // setting the same configuration again is allowed
  IoStatus configure();                     // has no effect if it is configured already
  IoStatus deConfigure();
  IoStatus clearConfig();
  IoStatus reconfigure(Bytes configuration);  // replaces any configuration
  IoStatus enable(bool on);
  IoStatus reset();

  // Switches the power and clocks that the component needs. Users are counted.
  IoStatus powerEnable(bool on);

  // Sets and applies the configuration for a user, or releases it. The configuration is cleared when it has no users.
  IoStatus apply_or_clear_configuration(bool on, Bytes configuration);
  IoStatus configure_and_enable(
      bool on, Bytes configuration);  // like apply_or_clear_configuration(), but also enables the component
  // Like configure_and_enable(), but also switches the component's power.
  IoStatus combinedEnable(bool on, Bytes configuration);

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

  // Returns whether enable() counts the component's users. If so, the component is enabled while it has at least one
  // user. Otherwise, the last call of enable() decides.
  virtual bool is_reference_counted() const { return false; }

  virtual std::span<std::byte> configuration() { return {}; }  // where the component stores its configuration
  // Returns whether a configuration is valid; called only if its size is right.
  virtual bool accepts_configuration(Bytes) const { return true; }
  virtual bool matches_configuration(Bytes configuration) const;
  virtual IoStatus perform_init() { return IoStatus::ok; }
  virtual IoStatus perform_configure() { return IoStatus::ok; }
  virtual IoStatus perform_deconfigure() { return IoStatus::ok; }
  virtual IoStatus perform_clear_config() { return IoStatus::ok; }
  virtual IoStatus perform_enable(bool) { return IoStatus::ok; }
  virtual IoStatus perform_reset() { return IoStatus::ok; }
  // By default, a component has no power switch of its own.
  virtual IoStatus set_hardware_powered(bool) { return IoStatus::not_running; }

 private:
  enum class State : u8 { unconfigured, configuration_stored, configured };

  Bytes stored_configuration() const { return const_cast<Component*>(this)->configuration(); }

  const u32 id_, type_;
  State state_ = State::unconfigured;
  UserCount users_, power_users_;
  Component* next_ = nullptr;  // next in the list of all components
};

// Returns the names of numbered blocks: 'ltf0' to 'ltf9', then 'lt10'; or 'mc0a', 'mc0b', 'mc1a'.
constexpr u32 make_block_id(u32 first_id, u32 tenth_id, u32 number) {
  return number < 10 ? first_id + number : tenth_id + number - 10;
}
constexpr u32 make_paired_block_id(u32 first_id, u32 number) {
  return first_id + (number / 2 << 8) + number % 2;
}

// A component whose configuration is a record, possibly with a default.
template <typename Configuration>
class ConfiguredComponent : public Component {
  static_assert(std::has_unique_object_representations_v<Configuration>, "it is compared in bytes");

 public:
  constexpr ConfiguredComponent(u32 id, u32 type, const Configuration& first = {})
      : Component(id, type), settings_(first) {}

 protected:
  virtual bool is_valid(const Configuration&) const { return true; }
  bool accepts_configuration(Bytes data) const override {
    return data.size() == sizeof(Configuration) && is_valid(Reader(data).read<Configuration>());
  }

  Configuration settings_;

 private:
  std::span<std::byte> configuration() final { return std::as_writable_bytes(std::span(&settings_, 1)); }
};
