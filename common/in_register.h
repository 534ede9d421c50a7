#pragma once

// The address of each member of a global object is made anew, unless the object's is kept in a register.
template <typename T>
T& in_register(T& object) {
  T* address = &object;
  asm("" : "+r"(address));
  return *address;
}
