// A buffer that several users can hold at the same time. The last one's release gives it back to where it came from.
#pragma once
#include "neural/framework/objects/object.h"

class CBuffer {
 public:
  virtual ~CBuffer() = default;
  virtual void reserve(bool flag, int count) = 0;
  virtual void release(bool flag, int count) = 0;

  void Reserve(bool flag, int count = 0) { reserve(flag, count); }
  void Unreserve(bool flag, int count = 0) { release(flag, count); }
  void Claim(bool) {}
};

class CBufferPool : public CObject {
 public:
  using CObject::CObject;
};
