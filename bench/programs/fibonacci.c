/* Makes 7,049,155 nested calls to reach Fibonacci(32), which is 2,178,309. */
static int Fibonacci(int n) {
  if (n < 2) return n;
  return Fibonacci(n - 1) + Fibonacci(n - 2);
}

int Run(void) {
  return Fibonacci(32) % 10007;
}
