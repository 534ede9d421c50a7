// Embeds the program of the emulated core's monitor (soc/core/monitor) in the simulator. This is not C++, because the
// compiler cache would not detect changes of the embedded file.
  .section .rodata
  .balign 8
  .global monitor_image, monitor_image_end
monitor_image:
  .incbin MONITOR_IMAGE
monitor_image_end:
  .section .note.GNU-stack, "", @progbits
