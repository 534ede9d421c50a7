// The last bytes of what is written. Each reader comes at his own pace; who comes too late goes on with the oldest that is left.
#pragma once
#include "hub/framework/logging/cyclic_bytes.h"

class HistoryRing {
 public:
  enum class [[nodiscard]] Status : u8{
      ok,
      overtaken,       // by the writer
      too_few,         // bytes to read
      cut_short,       // by what there is to go back to
      no_buffer,       // of the caller
      new_generation,  // since the reader began
      no_storage,
  };
  struct Reader {
    u64 read = 0;
    u32 generation = 0;
  };

  constexpr explicit HistoryRing(std::span<std::byte> storage)
      : bytes_{storage.data(), static_cast<u32>(storage.size())} {}

  void InitReader(Reader& reader) const;  // for what comes from now on
  Status RewindReader(Reader& reader, u32 size) const;
  Status GetAvailable(const Reader& reader, u32& size) const;
  Status ReadObjects(Reader& reader, std::span<std::byte> to) const;
  Status WriteObjects(std::span<const std::byte> from);
  void Reset();  // all readers have to begin anew

  u32 GetCapacity() const { return bytes_.capacity; }
  u32 GetStored() const { return static_cast<u32>(std::min<u64>(written_, bytes_.capacity)); }

 private:
  const CyclicBytes bytes_;
  u64 written_ = 0;
  u32 generation_ = 1;
};
