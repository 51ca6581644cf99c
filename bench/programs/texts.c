/*
 * Builds the text "1,2,3," up to 50000, then counts a digit in it and searches it for numbers.
 */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static char* Build(void) {
  size_t length = 0, room = 16;
  char* text = malloc(room);
  for (int i = 1; i <= 50000; i++) {
    /* A number, its comma and the final zero take 7 bytes at most, so 16 are enough. */
    if (room - length < 16) text = realloc(text, room *= 2);
    length += sprintf(text + length, "%d,", i);
  }
  return text;
}

static int CountLetters(const char* text, char letter) {
  int count = 0;
  for (size_t i = 0, length = strlen(text); i < length; i++) {
    if (text[i] == letter) count++;
  }
  return count;
}

int Run(void) {
  char* text = Build();
  int sum = CountLetters(text, '7');
  for (int i = 1; i <= 50000; i += 500) {
    char find[16];
    /* Commas on both sides keep 2 from matching inside 12. */
    sprintf(find, ",%d,", i + 1);
    sum = (sum + (int)(strstr(text, find) - text) + 1) % 10007;
  }
  free(text);
  return sum;
}
