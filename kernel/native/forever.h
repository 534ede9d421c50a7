// In an image, objects that exist from the start are never destroyed. A unit test whose objects refer to each other
// calls this first, and ends without destroying them either.
#pragma once
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

inline void native_never_destroy() {
  static const struct End {
    ~End() {
      std::fflush(nullptr);
      std::_Exit(testing::UnitTest::GetInstance()->Failed());
    }
  } end;
}
