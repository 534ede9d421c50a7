// Writes memory ranges to files of the host.
#pragma once
#include <initializer_list>

#include "kernel/scheduler/lock.h"
#include "neural/framework/memory/host_allocations.h"

class HostMemory;

class CDebugUtility : public CObject {
 public:
  static inline CDebugUtility* instance = nullptr;
  static int InstanceDbgLevel() { return instance ? instance->debug_level() : kErrorLevel; }

  CDebugUtility(const char* name, CObject* parent, CSharedMemory& host);
  ~CDebugUtility() override { instance = nullptr; }

  // These functions return whether the file was written. The first one takes data that is already in the host's memory.
  bool saveDataFile(const char* name, u32 max_name_length, u64 address, u32 length);
  [[gnu::format(printf, 4, 5)]] bool fileWrite(const void* data, u32 length, const char* name, ...);
  [[gnu::format(printf, 3, 4)]] bool fileWrite(const HostMemory& data, const char* name, ...);
  struct DataPiece {
    const void* data;
    u32 length;
  };
  [[gnu::format(printf, 3, 4)]] bool fileWrite(std::initializer_list<DataPiece> pieces, const char* name,
                                               ...);

  // Reads five files of the host a hundred times, and writes each of them back under another name.
  void CDebugUtilityRPCTest();

 private:
  static constexpr u32 kMaxNameLength = 126;
  template <typename Fill>
  bool write(u64 length, const char* name, std::va_list arguments, Fill fill);
  bool copy_file(const char* name, u32 name_length, u32 size, u32 pass);

  CSharedMemory& host_;
  _ksq_lock mutex_;
};
