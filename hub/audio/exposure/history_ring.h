// A ring buffer that keeps the bytes that were written last. Each reader has its own position; a reader that is too
// slow continues with the oldest bytes that are left.
#pragma once
#include "hub/framework/logging/byte_ring.h"

class HistoryRing {
 public:
  enum class [[nodiscard]] Status : u8{
      ok,
      overwritten,      // the writer has overwritten unread bytes
      too_little_data,  // fewer bytes than requested
      truncated,        // RewindReader() could not go back as far as requested
      no_buffer,        // the caller has passed no buffer
      new_generation,   // the ring was reset since the reader was initialized
      no_storage,
  };
  struct Reader {
    u64 read = 0;
    u32 generation = 0;
  };

  constexpr explicit HistoryRing(std::span<std::byte> storage)
      : bytes_{storage.data(), static_cast<u32>(storage.size())} {}

  void InitReader(Reader& reader) const;  // the reader gets all bytes that are written from now on
  Status RewindReader(Reader& reader, u32 size) const;
  Status GetAvailable(const Reader& reader, u32& size) const;
  Status ReadObjects(Reader& reader, std::span<std::byte> to) const;
  Status WriteObjects(std::span<const std::byte> from);
  void Reset();  // all readers have to be initialized again

  u32 GetCapacity() const { return bytes_.capacity; }
  u32 GetStored() const { return static_cast<u32>(std::min<u64>(written_, bytes_.capacity)); }

 private:
  const ByteRing bytes_;
  u64 written_ = 0;
  u32 generation_ = 1;
};
