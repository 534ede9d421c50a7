# All checkouts of one machine share what they have compiled. For that, nothing that a compiler is told or answers may
# depend on the checkout's place.
set(CMAKE_ASM_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/cmake/compile)
set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/cmake/compile)
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=. -ffile-prefix-map=..=. -ffile-compilation-dir=.)

# A precompiled header is another one in each checkout, since it holds that one's place. So the cache looks at the headers
# that went into it, and instead of itself at the sum beside it.
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include-pch <PCH_FILE>)
list(APPEND CMAKE_CXX_COMPILE_OPTIONS_CREATE_PCH -Xclang -fno-pch-timestamp)
# A header of the project is given as [["folder/header.h"]]: without the quotes, CMake would include it by its full path, and
# other checkouts could not use the objects.
function(precompile target)
  target_precompile_headers(${target} PRIVATE ${ARGN})
  file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.pch.sum CONTENT "${ARGN}" @ONLY)
endfunction()
