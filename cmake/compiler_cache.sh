#!/bin/sh
# compiler_cache.sh: checks that a second checkout uses objects from the compiler cache, and that it can still be built
# after the first checkout, which has filled the cache, is deleted.
set -eu
settings=$(cd "$(dirname "$0")" && pwd)
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cd "$folder"
export CCACHE_DIR="$folder/cache"

check_out() {
  mkdir -p "$1/cmake"
  cp "$settings/compile" "$settings/compiler_cache.cmake" "$1/cmake"
  echo 'inline int one() { return 1; }' >"$1/precompiled.h"
  echo 'inline int two() { return 2; }' >"$1/included.h"
  printf '#include "included.h"\nint three() { return one() + two(); }\n' >"$1/module.cpp"
  cat >"$1/CMakeLists.txt" <<'END'
cmake_minimum_required(VERSION 3.25)
set(CMAKE_CXX_COMPILER clang++-16)
project(checkout CXX)
include(cmake/compiler_cache.cmake)
include_directories(${CMAKE_SOURCE_DIR})
add_library(library module.cpp)
precompile(library [["precompiled.h"]])
END
}
build() {
  { cmake -G Ninja -S "$1" -B "$1/build" && ninja -C "$1/build"; } >log 2>&1 || { cat log; echo "$2"; exit 1; }
}

check_out first
check_out second
build first "A checkout does not build"
build second "A second checkout does not build"
ccache --print-stats | grep -q '^direct_cache_hit.[1-9]' || { echo "The second checkout uses no objects from the cache"; exit 1; }
rm -r first
for header in included precompiled; do
  echo '// changed' >>second/$header.h
  build second "After the first checkout is deleted, the second one does not build with a changed $header.h"
done
