// The monitor's program, as the build has made it, inside the PC's program. A compiler's cache would not notice that it has
// changed, so this is no C++.
  .section .rodata
  .balign 8
  .global monitor_image, monitor_image_end
monitor_image:
  .incbin MONITOR_IMAGE
monitor_image_end:
  .section .note.GNU-stack, "", @progbits
