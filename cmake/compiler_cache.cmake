# All checkouts of one machine share what they have compiled. For that, nothing that a compiler is told or answers may
# depend on the checkout's place: the cache makes paths relative to the build folder, and the maps give the same names to
# files without it.
find_program(CCACHE ccache)
if(CCACHE)
  # It leaves preprocessing to the compiler, and reads each header once. With large pages Clang takes a tenth less time.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
    CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_MAXSIZE=25G CCACHE_INODECACHE=1 CCACHE_DEPEND=1
    CCACHE_PCH_EXTSUM=1 GLIBC_TUNABLES=glibc.malloc.hugetlb=1 ${CCACHE})
endif()
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=. -ffile-prefix-map=..=.)

# A precompiled header is another one in each checkout, since it holds that one's place. So the cache looks at the headers
# that went into it, and instead of itself at the sum beside it.
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include-pch <PCH_FILE>)
list(APPEND CMAKE_CXX_COMPILE_OPTIONS_CREATE_PCH -Xclang -fno-pch-timestamp)
function(precompile target)
  target_precompile_headers(${target} PRIVATE ${ARGN})
  file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.pch.sum CONTENT "${ARGN}" @ONLY)
endfunction()
