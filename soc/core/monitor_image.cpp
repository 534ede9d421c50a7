// The monitor's program, as the build has made it, inside the PC's program.
asm(R"(
  .section .rodata
  .balign 8
  .global monitor_image, monitor_image_end
monitor_image: .incbin ")" MONITOR_IMAGE R"("
monitor_image_end:
  .previous
)");
