/*
 * Builds an unbalanced search tree from repeatable pseudo-random keys, counts its nodes 20 times
 * and frees it, all by recursion.
 */
#include <stdlib.h>

typedef struct Node {
  int key;
  struct Node *left, *right;
} Node;

static Node* NewNode(int key) {
  Node* node = calloc(1, sizeof(Node));
  node->key = key;
  return node;
}

/* An equal key takes neither branch, so duplicates are dropped and Count gives the number of
   different keys. */
static void Add(Node* node, int newKey) {
  if (newKey < node->key) {
    if (!node->left) {
      node->left = NewNode(newKey);
    } else {
      Add(node->left, newKey);
    }
  } else if (newKey > node->key) {
    if (!node->right) {
      node->right = NewNode(newKey);
    } else {
      Add(node->right, newKey);
    }
  }
}

/* Needs a node, so it tests each child before the call. */
static int Count(const Node* node) {
  int result = 1;
  if (node->left) result += Count(node->left);
  if (node->right) result += Count(node->right);
  return result;
}

/* Children go first, as their pointers are read from the node. */
static void Free(Node* node) {
  if (!node) return;
  Free(node->left);
  Free(node->right);
  free(node);
}

int Run(void) {
  Node* root = NewNode(5000);
  int number = 1, sum = 0;
  for (int i = 1; i <= 50000; i++) {
    number = (number * 7919 + 12345) % 100003;
    Add(root, number);
  }
  for (int i = 1; i <= 20; i++) sum = (sum + Count(root)) % 10007;
  Free(root);
  return sum;
}
