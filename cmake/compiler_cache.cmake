# All checkouts of one machine share what they have compiled. For that, nothing that a compiler is told or answers may
# depend on the checkout's place: the cache makes paths relative to the build folder, and the maps give the same names to
# files without it.
find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
    CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_MAXSIZE=25G ${CCACHE})
  add_compile_options(-fpch-preprocess)  # precompiled headers take part
endif()
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=. -ffile-prefix-map=..=.)
