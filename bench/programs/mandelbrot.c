/* Counts steps until a point escapes, at most 200, over 300 by 300 points. */
static int CountSteps(double startX, double startY) {
  double x = 0, y = 0;
  int steps = 0;
  while (steps < 200 && x * x + y * y < 4) {
    /* Kept aside because y still needs the old x. */
    const double nextX = x * x - y * y + startX;
    y = 2 * x * y + startY;
    x = nextX;
    steps++;
  }
  return steps;
}

int Run(void) {
  int sum = 0;
  for (int row = 0; row < 300; row++) {
    for (int column = 0; column < 300; column++) {
      sum = (sum + CountSteps(column / 100.0 - 2, row / 150.0 - 1)) % 10007;
    }
  }
  return sum;
}
