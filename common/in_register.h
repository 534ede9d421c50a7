#pragma once

// GCC makes the address of each member of a global object anew, unless it has the object's in a register.
template <typename T>
T& in_register(T& object) {
  T* address = &object;
  asm("" : "+r"(address));
  return *address;
}
