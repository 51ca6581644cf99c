/* Fills an array with repeatable pseudo-random numbers, sorts it by recursive partitioning and
   folds it into a checksum. */
enum { kLast = 199999 };

static void Sort(int* numbers, int low, int high) {
  int i = low, j = high;
  /* A copy, since the swaps may move the element itself. */
  const int middle = numbers[(low + high) / 2];
  while (i <= j) {
    while (numbers[i] < middle) i++;
    while (numbers[j] > middle) j--;
    if (i <= j) {
      const int old = numbers[i];
      numbers[i] = numbers[j];
      numbers[j] = old;
      i++;
      j--;
    }
  }
  if (low < j) Sort(numbers, low, j);
  if (i < high) Sort(numbers, i, high);
}

static int numbers[kLast + 1];

int Run(void) {
  int number = 1, sum = 0;
  for (int i = 0; i <= kLast; i++) {
    number = (number * 7919 + 12345) % 100003;
    numbers[i] = number;
  }
  Sort(numbers, 0, kLast);
  /* Multiplying by 3 makes the result depend on the order. */
  for (int i = 0; i <= kLast; i++) sum = (sum * 3 + numbers[i]) % 10007;
  return sum;
}
