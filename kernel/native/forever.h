// In an image, static objects are never destroyed. Unit tests whose static objects refer to each other call this
// function first, so that they are not destroyed either.
#pragma once
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

inline void native_skip_static_destructors() {
  static const struct ExitWithoutDestructors {
    ~ExitWithoutDestructors() {
      std::fflush(nullptr);
      std::_Exit(testing::UnitTest::GetInstance()->Failed());
    }
  } end;
}
