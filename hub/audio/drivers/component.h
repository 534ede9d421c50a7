// A block of the audio hardware that is set up at run time. It is given a configuration, then configured, and switched on;
// another configuration has to wait until the first one is cleared, so that two users cannot spoil each other's. Whoever
// needs one finds it by its identifier and type. All of it belongs to the run loop of the audio service.
#pragma once
#include <span>

#include "common/bytes.h"
#include "common/io_status.h"

using Bytes = std::span<const std::byte>;

class Component {
 public:
  constexpr Component(u32 id, u32 type) : id_(id), type_(type) {}
  Component(const Component&) = delete;

  // From then on it can be found. Of several with the same name, the last one is.
  IoStatus init();
  static IoStatus getComponent(u32 id, u32 type, Component*& found);

  IoStatus setConfig(Bytes configuration);  // the same one again is fine
  IoStatus configure();                     // once, until it is taken back
  IoStatus deConfigure();
  IoStatus clearConfig();
  IoStatus enable(bool on);
  IoStatus reset() { return performReset(); }

  bool isValidConfig(Bytes configuration) const;
  bool isConfigMatch(Bytes configuration) const;
  bool isConfigSet() const { return state_ != State::unconfigured; }
  bool isConfigured() const { return state_ == State::configured; }
  virtual bool isEnabled() const { return is_enabled_; }
  u32 id() const { return id_; }
  u32 type() const { return type_; }

 protected:
  ~Component() = default;

  virtual std::span<std::byte> configuration() { return {}; }  // where it keeps it
  virtual bool accepts(Bytes) const { return true; }           // of a size that fits
  virtual IoStatus performInit() { return IoStatus::ok; }
  virtual IoStatus performConfigure() { return IoStatus::ok; }
  virtual IoStatus performDeConfigure() { return IoStatus::ok; }
  virtual IoStatus performClearConfig() { return IoStatus::ok; }
  virtual IoStatus performEnable(bool) { return IoStatus::ok; }
  virtual IoStatus performReset() { return IoStatus::ok; }

 private:
  enum class State : u8 { unconfigured, has_configuration, configured };

  Bytes kept() const { return const_cast<Component*>(this)->configuration(); }

  const u32 id_, type_;
  State state_ = State::unconfigured;
  bool is_enabled_ = false;
  Component* next_ = nullptr;  // of all
};
