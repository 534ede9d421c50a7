# A source file may carry a note to the build in its first lines:
#   // needs: kernel/memory/heap.cpp images/minimal    a test: further modules it is made of, images it loads
#   // image: dispfw/devices.cpp KERNEL release        the firmware side of an image test: more sources, from images/,
#                                                      and options of firmware_image
function(read_note file kind result)
  file(STRINGS ${file} lines LIMIT_INPUT 1000 REGEX "^// ${kind}: ")
  list(TRANSFORM lines REPLACE "^// ${kind}: *" "")
  string(JOIN " " words ${lines})
  separate_arguments(words)
  set(${result} ${words} PARENT_SCOPE)
  set_property(DIRECTORY ${CMAKE_SOURCE_DIR} APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
endfunction()
