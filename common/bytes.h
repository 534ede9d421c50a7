// Returns the bytes of a value as they are in memory, to send it or to receive into it.
#pragma once
#include <cstddef>
#include <span>

template <typename T>
std::span<const std::byte> bytes_of(const T& value) {
  return std::as_bytes(std::span(&value, 1));
}
template <typename T>
std::span<std::byte> writable_bytes_of(T& value) {
  return std::as_writable_bytes(std::span(&value, 1));
}
