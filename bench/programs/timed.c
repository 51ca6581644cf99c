// Runs the program that it is linked with. Prints its result and the milliseconds that it took.
#include <stdio.h>
#include <time.h>

int Run(void);

int main(void) {
  const clock_t start = clock();
  const int result = Run();
  printf("%d %.2f\n", result, (clock() - start) * 1000.0 / CLOCKS_PER_SEC);
  return 0;
}
