# All checkouts on a machine share their compiled objects. Therefore, the compiler's arguments and results must not
# depend on the location of the checkout.
set(CMAKE_ASM_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/cmake/compile)
set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/cmake/compile)
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=. -ffile-prefix-map=..=. -ffile-compilation-dir=.)

# Precompiled headers differ between checkouts, since they contain their location. Instead of the precompiled header,
# the cache therefore compares the included headers and the checksum next to it.
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include-pch <PCH_FILE>)
list(APPEND CMAKE_CXX_COMPILE_OPTIONS_CREATE_PCH -Xclang -fno-pch-timestamp)
# A header of the project must be given as [["folder/header.h"]]: without the quotes, CMake would include it by its full
# path, and other checkouts could not use the objects.
function(precompile target)
  target_precompile_headers(${target} PRIVATE ${ARGN})
  file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.pch.sum CONTENT "${ARGN}" @ONLY)
endfunction()
