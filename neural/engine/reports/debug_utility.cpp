#include "neural/engine/reports/debug_utility.h"

#include <cstring>

#include "neural/engine/reports/rpc_client.h"
#include "neural/framework/memory/host_memory.h"

CDebugUtility::CDebugUtility(const char* name, CObject* parent, CSharedMemory& host)
    : CObject(name, parent), host_(host) {
  ZQM_ASSERT_TEXT(!instance, "__null == instance");
  instance = this;
}

bool CDebugUtility::saveDataFile(const char* name, u32 max_name_length, u64 address, u32 length) {
  if (!CRPCClient::instance) {
    ZQM_ERROR(*this, "CRPCClient is not up yet\n");
    return false;
  }
  const auto name_length = static_cast<u32>(strnlen(name, max_name_length));
  return CRPCClient::instance->FileWrite(name, name_length, address, length, false) == 0;
}

// Copies the data into memory that the host has lent for this purpose, and has the host write it to a file.
template <typename Fill>
bool CDebugUtility::write(u64 length, const char* name, std::va_list arguments, Fill fill) {
  if (!length) {
    ZQM_LOG("ERR: ", "FileWrite invalid file %s", name);
    return false;
  }
  const LockGuard guard(mutex_);
  char file[kMaxNameLength + 1];
  format(file, sizeof file, name, arguments);
  const HostAllocation copy(host_, length, "FWRT");
  if (!copy.address()) return false;
  fill(reinterpret_cast<void*>(copy.address()));
  return saveDataFile(file, sizeof file, copy.address(), static_cast<u32>(length));
}

bool CDebugUtility::fileWrite(const void* data, u32 length, const char* name, ...) {
  std::va_list arguments;
  va_start(arguments, name);
  const bool is_done =
      write(data ? length : 0, name, arguments, [&](void* copy) { std::memcpy(copy, data, length); });
  va_end(arguments);
  return is_done;
}
bool CDebugUtility::fileWrite(const HostMemory& data, const char* name, ...) {
  std::va_list arguments;
  va_start(arguments, name);
  const bool is_done =
      write(data.size(), name, arguments, [&](void* copy) { data.read(0, copy, data.size()); });
  va_end(arguments);
  return is_done;
}

bool CDebugUtility::fileWrite(std::initializer_list<DataPiece> pieces, const char* name, ...) {
  std::va_list arguments;
  va_start(arguments, name);
  u64 length = 0;
  for (const DataPiece& piece : pieces) length += piece.length;
  const bool is_done = write(length, name, arguments, [&](void* copy) {
    for (const DataPiece& piece : pieces) {
      std::memcpy(copy, piece.data, piece.length);
      copy = static_cast<u8*>(copy) + piece.length;
    }
  });
  va_end(arguments);
  return is_done;
}

bool CDebugUtility::copy_file(const char* name, u32 name_length, u32 size, u32 pass) {
  CRPCClient* const client = CRPCClient::instance;
  u32 length = 0;
  if (!client || client->FileInfo(name, name_length, &length) != 0) {
    ZQM_LOG("ERR: ", "CRPCClient is down");
    return false;
  }
  if (length != size) {
    ZQM_LOG("ERR: ", "%s has %d bytes, not %d", name, length, size);
    return false;
  }
  const HostAllocation data(host_, size, "MISC");
  if (!data.address()) return false;
  void* const content = reinterpret_cast<void*>(data.address());
  std::memset(content, 0, size);
  if (client->FileRead(name, name_length, data.address(), size, 0) != 0) {
    ZQM_LOG("ERR: ", "Load %s failed", name);
    return false;
  }
  return fileWrite(content, size, "ref%d/%s", pass, name);
}

void CDebugUtility::CDebugUtilityRPCTest() {
  static constexpr struct {
    const char* name;
    u32 name_length, size;
  } kFiles[] = {{"operationbuf.bin", 16, 320},
                {"actionbuf.bin", 13, 832},
                {"iobuf0.bin", 10, 256000},
                {"iobuf1.bin", 10, 1433600},
                {"iobuf2.bin", 10, 200704}};
  constexpr u32 kPasses = 100;
  for (u32 pass = 0; pass < kPasses; ++pass)
    for (const auto& [name, name_length, size] : kFiles)
      if (!copy_file(name, name_length, size, pass)) return;
}
