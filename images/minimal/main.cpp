extern "C" int main() {
  for (;;) asm volatile("wfi");
}
