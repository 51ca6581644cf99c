/*
 * Counts the primes up to kLast by marking the multiples of each prime it comes to.
 */
#include <stdbool.h>
#include <stdlib.h>

enum { kLast = 2000000 };

int Run(void) {
  bool* isComposite = calloc(kLast + 1, sizeof(bool));
  int count = 0;
  for (int i = 2; i <= kLast; i++) {
    if (!isComposite[i]) {
      count++;
      for (int j = i + i; j <= kLast; j += i) isComposite[j] = true;
    }
  }
  free(isComposite);
  return count;
}
