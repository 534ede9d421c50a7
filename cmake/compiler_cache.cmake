# All checkouts of one machine share what they have compiled. For that, nothing that a compiler is told or answers may
# depend on the checkout's place: the cache makes paths relative to the build folder, and the maps give the same names to
# files without it.
find_program(CCACHE ccache)
if(CCACHE)
  # It reads a precompiled header, which is large, once and not with every test, and leaves preprocessing to the compiler.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
    CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_MAXSIZE=25G CCACHE_INODECACHE=1 CCACHE_DEPEND=1 ${CCACHE})
  add_compile_options(-fpch-preprocess)  # precompiled headers take part
endif()
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=. -ffile-prefix-map=..=.)
