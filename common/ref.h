// Objects that live as long as somebody holds them. Such an object counts its holders by `retain` and `release`; this is
// the guard that calls them.
//
//   const Ref<Lamp> lamp = make<Lamp>(40);
#pragma once
#include <cstddef>
#include <utility>

// Holds an object. Made of a plain pointer it is one more holder.
template <typename Kind>
class Ref {
 public:
  constexpr Ref() = default;
  constexpr Ref(std::nullptr_t) {}
  Ref(Kind* object) : object_(object) {
    if (object) object->retain();
  }
  Ref(const Ref& other) : Ref(other.object_) {}
  Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <typename Special>
  Ref(const Ref<Special>& other) : Ref(other.get()) {}
  ~Ref() {
    if (object_) object_->release();
  }
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  Kind* get() const { return object_; }
  Kind* operator->() const { return object_; }
  Kind& operator*() const { return *object_; }
  explicit operator bool() const { return object_; }

  static Ref adopt(Kind* object) {  // a new one, whose only holder this becomes
    Ref ref;
    ref.object_ = object;
    return ref;
  }

 private:
  Kind* object_ = nullptr;
};

// An object is only counted as one of its class when it is complete.
template <typename Kind, typename... Arguments>
Ref<Kind> make(Arguments&&... arguments) {
  auto ref = Ref<Kind>::adopt(new Kind(std::forward<Arguments>(arguments)...));
  ref->count_as_alive();
  return ref;
}
