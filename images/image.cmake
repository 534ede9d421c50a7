set(image_script ${CMAKE_CURRENT_LIST_DIR}/image.ld.in)

# Parts that all images have in common.
file(GLOB_RECURSE kernel_sources CONFIGURE_DEPENDS
  ${CMAKE_SOURCE_DIR}/kernel/*.cpp ${CMAKE_SOURCE_DIR}/kernel/*.S ${CMAKE_SOURCE_DIR}/common/*.cpp)
list(FILTER kernel_sources EXCLUDE REGEX "_test\\.cpp$|/native/")
set(image_libraries m ${libmd}/usr/lib/aarch64-linux-gnu/libmd.a /usr/lib/picolibc/aarch64-linux-gnu/lib/release/libc.a gcc)

# The modules of a folder are compiled as one file, which takes a third of the time and makes calls between them
# cheaper. Therefore, names in their unnamed namespaces must differ. Exceptions, which are compiled separately:
# - patch records, whose order in memory is the order of their definitions
# - similar modules that use the same names
# - modules that read a list in which other modules of the folder define entries
option(BY_FOLDER "OFF finds modules that include too little" ON)
set(separate "kernel/(image/patches|drivers/peripherals/.*|host/.*)\\.cpp")

# The core naps hundreds of times per second, so the modules that take part in this are also compiled as one file.
set(way_to_nap "kernel/(platform/(power_thread|low_power|platform)|core/wait|scheduler/scheduler|time/timer)\\.cpp")

function(compile_by_folder target modules)
  foreach(module ${modules})
    file(STRINGS ${module} list REGEX "^OPTIONAL_SLOTS")
    cmake_path(RELATIVE_PATH module BASE_DIRECTORY ${CMAKE_SOURCE_DIR})
    cmake_path(GET module PARENT_PATH folder)
    if(module MATCHES ${way_to_nap})
      set(folder kernel/way_to_nap)
    elseif(NOT BY_FOLDER OR list OR module MATCHES "${separate}|\\.S$")
      target_sources(${target} PRIVATE ${CMAKE_SOURCE_DIR}/${module})
      continue()
    elseif(folder STREQUAL kernel/scheduler)
      set(folder kernel/threads)  # its workloops take locks very often
    endif()
    list(APPEND folders ${folder})
    string(APPEND modules_of_${folder} "#include \"${module}\"\n")
  endforeach()
  list(REMOVE_DUPLICATES folders)
  foreach(folder ${folders})
    set(all ${CMAKE_BINARY_DIR}/firmware/folders/${folder}.cpp)
    file(CONFIGURE OUTPUT ${all} CONTENT "${modules_of_${folder}}" @ONLY)
    target_sources(${target} PRIVATE ${all})
  endforeach()
endfunction()

# The kernel is compiled once for each configuration that an image uses. images/defaults contains default definitions
# for images that do not define them.
file(GLOB defaults CONFIGURE_DEPENDS ${CMAKE_CURRENT_LIST_DIR}/defaults/*.cpp)
foreach(configuration debug release)
  foreach(page_size 4096 16384)
    set(kernel kernel_${configuration}_${page_size})
    add_library(${kernel} OBJECT EXCLUDE_FROM_ALL)
    add_library(${kernel}_defaults STATIC EXCLUDE_FROM_ALL ${defaults})
    target_link_libraries(${kernel} PUBLIC ${kernel}_defaults)
    precompile(${kernel} ${firmware_headers})
    compile_by_folder(${kernel} "${kernel_sources}")
    target_compile_definitions(${kernel}_defaults PUBLIC
      KSQ_DEBUG=$<STREQUAL:${configuration},debug> KSQ_PAGE_SIZE=${page_size})
  endforeach()
endforeach()

# A folder of an application is compiled once for each kernel configuration that its images use.
function(application_folder folder kernel result)
  string(REPLACE "/" "." name "${folder}.${kernel}")
  if(NOT TARGET ${name})
    file(GLOB_RECURSE modules CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp)
    list(FILTER modules EXCLUDE REGEX "_test\\.cpp$|/native/")
    if(modules)
      add_library(${name} OBJECT EXCLUDE_FROM_ALL)
      target_link_libraries(${name} PRIVATE ${kernel}_defaults)
      target_precompile_headers(${name} REUSE_FROM ${kernel})
      compile_by_folder(${name} "${modules}")
    else()
      add_library(${name} INTERFACE)  # the folder only contains headers
    endif()
  endif()
  set(${result} ${name} PARENT_SCOPE)
endfunction()

# Returns linker-script text that collects each table into a section of SEGMENT, between __start_TABLE and __stop_TABLE.
function(table_sections segment tables result)
  set(text)
  foreach(table ${tables})
    string(APPEND text "  \"${segment},${table}\" ALIGN(8) : "
      "{ __start_${table} = .; KEEP(*(${table})) . = .; __stop_${table} = .; }\n")
  endforeach()
  set(${result} "${text}" PARENT_SCOPE)
endfunction()

# Determines the image's virtual address, and the number of page tables that the start-up code needs. Page 0 stays
# unmapped; with small pages, it only contains code that runs before the MMU is switched on.
macro(place_image)
  if(PAGE_SIZE EQUAL 4096)
    set(page_shift 12)
    set(default_tables 2)
    set(IMAGE_BASE 0)
  else()
    set(page_shift 14)
    set(default_tables 1)
    set(IMAGE_BASE ${PAGE_SIZE})
  endif()
  set(space_log2 ${ADDRESS_SPACE_LOG2})
  if(TTBR_SELECT EQUAL 3)
    set(space_log2 25)
  elseif(TTBR_SELECT EQUAL 2)
    math(EXPR IMAGE_BASE "${IMAGE_BASE} - (1 << ${space_log2})" OUTPUT_FORMAT HEXADECIMAL)
  endif()
  if(NOT DEFINED START_TABLES)
    set(START_TABLES ${default_tables})
  endif()
  math(EXPR BOOT_PAGES "${START_TABLES} + (${space_log2} - ${page_shift} - 1) / (${page_shift} - 3)")
  math(EXPR START_TABLE_REACH "1 << (2 * ${page_shift} - 3)")
endmacro()

# firmware_image(NAME name DESCRIPTION text SOURCES file... APPLICATION folder...
#   APPLICATION            folders of the tree: all modules below them. Images that differ name different ones
#   VERSION_TEXT text      what the image reports as its version; default: its name
#   KERNEL debug|release   which configuration of the kernel
#   PAGE_SIZE 4096|16384
#   INIT_STACK, IRQ_STACK, HEAP bytes
#   PAGE_TABLES            of PAGE_SIZE, for all that is mapped while the image runs
#   START_TABLES           for the image itself, each for 2 MB (with large pages 32 MB) of it
#   ADDRESS_SPACE_LOG2 bits
#   TTBR_SELECT 1|2|3      the lower translation base, the upper, both; the image lies in the lower one if there is one
#   TABLES, CONST_TABLES   sections that the linker collects records in, written or only read
#   SEGMENTS file          of the tree: linker-script text for segments besides __TEXT and __DATA
function(firmware_image)
  set(KERNEL debug)
  set(PAGE_SIZE 4096)
  set(INIT_STACK 16384)
  set(IRQ_STACK 4096)
  set(HEAP 196608)
  set(PAGE_TABLES 72)
  set(ADDRESS_SPACE_LOG2 32)
  set(TTBR_SELECT 3)
  set(options KERNEL PAGE_SIZE INIT_STACK IRQ_STACK HEAP PAGE_TABLES START_TABLES ADDRESS_SPACE_LOG2 TTBR_SELECT)
  cmake_parse_arguments(PARSE_ARGV 0 GIVEN "" "NAME;DESCRIPTION;VERSION_TEXT;SEGMENTS;${options}"
    "SOURCES;APPLICATION;TABLES;CONST_TABLES")
  if(GIVEN_UNPARSED_ARGUMENTS)
    message(FATAL_ERROR "${GIVEN_NAME}: firmware_image has no option ${GIVEN_UNPARSED_ARGUMENTS}")
  endif()
  foreach(option ${options})
    if(DEFINED GIVEN_${option})
      set(${option} ${GIVEN_${option}})
    endif()
  endforeach()
  if(NOT DEFINED GIVEN_VERSION_TEXT)
    set(GIVEN_VERSION_TEXT ${GIVEN_NAME})
  endif()
  place_image()

  string(REPLACE "/" "." target ${GIVEN_NAME})
  set(image ${CMAKE_BINARY_DIR}/images/${GIVEN_NAME})
  set(script ${CMAKE_CURRENT_BINARY_DIR}/${target}.ld)
  table_sections(__TEXT "${GIVEN_CONST_TABLES}" const_tables)
  table_sections(__DATA "${GIVEN_TABLES}" tables)
  set(segments)
  if(GIVEN_SEGMENTS)
    set(GIVEN_SEGMENTS ${CMAKE_SOURCE_DIR}/${GIVEN_SEGMENTS})
    file(READ ${GIVEN_SEGMENTS} segments)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${GIVEN_SEGMENTS})
  endif()
  configure_file(${image_script} ${script} @ONLY)

  set(kernel kernel_${KERNEL}_${PAGE_SIZE})
  set(application)
  foreach(folder ${GIVEN_APPLICATION})
    application_folder(${folder} ${kernel} library)
    list(APPEND application ${library})
  endforeach()
  set(version ${CMAKE_CURRENT_BINARY_DIR}/${target}.version.cpp)
  file(CONFIGURE OUTPUT ${version}
    CONTENT "extern \"C\" {\nextern const char KSQ_client_version_string[] = \"${GIVEN_VERSION_TEXT}\";\n}\n")
  add_executable(${target}.elf ${GIVEN_SOURCES} ${version})
  target_link_libraries(${target}.elf ${application} ${kernel} ${image_libraries})
  target_link_options(${target}.elf PRIVATE -nostdlib -static
    -Wl,--gc-sections,--no-eh-frame-hdr,--build-id=md5,--no-warn-rwx-segments,-z,max-page-size=4096,-T,${script})
  cmake_path(GET image PARENT_PATH folder)
  cmake_path(GET image FILENAME file)
  set_target_properties(${target}.elf PROPERTIES LINK_DEPENDS ${script}
    RUNTIME_OUTPUT_DIRECTORY ${folder} OUTPUT_NAME ${file}.elf)
  add_custom_command(OUTPUT ${image} COMMAND make_image ${image}.elf ${image} DEPENDS ${target}.elf make_image)
  add_custom_target(${target} ALL DEPENDS ${image})
  set_property(GLOBAL APPEND PROPERTY images ${target})
  if(GIVEN_DESCRIPTION)
    set_property(GLOBAL APPEND_STRING PROPERTY image_list "${GIVEN_NAME}\t${GIVEN_DESCRIPTION}\n")
  endif()
endfunction()
