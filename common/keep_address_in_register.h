#pragma once

// Makes the compiler keep the address of a global object in a register. Otherwise it computes the address of each
// member separately.
template <typename T>
T& keep_address_in_register(T& object) {
  T* address = &object;
  asm("" : "+r"(address));
  return *address;
}
