# sensing_image(MODEL DESCRIPTION): an image of the sensing firmware, built for one device model. What sets the models
# apart stands in sense/model.h and, by generations of chips, in the folders of sense/variants.
function(sensing_image model description)
  set(generation first)
  if(model GREATER 73)
    set(generation second)
  endif()
  file(GLOB data CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/images/sensing/*.cpp)
  firmware_image(NAME sensefw_wx${model} DESCRIPTION ${description} KERNEL release INIT_STACK 4096 HEAP 262144
    SOURCES ${data} APPLICATION sense/platform sense/variants/${generation}_generation)
  target_compile_definitions(sensefw_wx${model}.elf PRIVATE SENSE_MODEL=${model})
endfunction()
