// What a program prints is expected beside the statement that prints it. Several lines are told apart
// by " | ".

Print "Hello"  // expect: Hello
