// `Ref` points to a reference-counted object and holds one of its references. The object's class provides `retain` and
// `release`, which `Ref` calls.
//
//   const Ref<Lamp> lamp = make<Lamp>(40);
#pragma once
#include <cstddef>
#include <utility>

// The constructor from a plain pointer adds a reference.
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

  static Ref adopt(Kind* object) {  // takes over the only reference of a new object
    Ref ref;
    ref.object_ = object;
    return ref;
  }

 private:
  Kind* object_ = nullptr;
};

// Creates an object. It is counted as alive only after its construction is complete.
template <typename Kind, typename... Arguments>
Ref<Kind> make(Arguments&&... arguments) {
  auto ref = Ref<Kind>::adopt(new Kind(std::forward<Arguments>(arguments)...));
  ref->count_creation();
  return ref;
}
