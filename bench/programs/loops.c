/* Taking the remainder at each step keeps the sum within int. */
int Run(void) {
  int sum = 0;
  for (int i = 1; i <= 4000; i++) {
    for (int j = 1; j <= 4000; j++) {
      sum = (sum + i * j) % 10007;
    }
  }
  return sum;
}
