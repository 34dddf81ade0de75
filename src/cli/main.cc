#include <cstdio>

int main() {
  std::puts("korvel 0.1.0");
  return 0;
}
