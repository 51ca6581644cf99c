/* Multiplies two 150 by 150 matrices and adds up the product's anti-diagonal. */
enum { kSize = 150 };

static double a[kSize][kSize], b[kSize][kSize], c[kSize][kSize];

int Run(void) {
  for (int i = 0; i < kSize; i++) {
    for (int j = 0; j < kSize; j++) {
      a[i][j] = i + j;
      b[i][j] = i - j;
    }
  }
  for (int i = 0; i < kSize; i++) {
    for (int j = 0; j < kSize; j++) {
      double sum = 0;
      for (int k = 0; k < kSize; k++) sum += a[i][k] * b[k][j];
      c[i][j] = sum;
    }
  }
  double sum = 0;
  for (int i = 0; i < kSize; i++) sum += c[i][kSize - 1 - i];
  /* All values are whole, so the doubles are exact; 84,371,250 fits an int. */
  return (int)sum % 10007;
}
