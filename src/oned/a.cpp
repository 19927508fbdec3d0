/*
 * Prints ok, and before it a sum of calls when the argument count exceeds five.
 */
#include <cstdio>
struct A {
    virtual ~A();
    virtual int f();
    int g();
};
struct B : A {
    int f() override { return 3; }
};
int notthere(int);
int main(int c, char**) {
    if (c > 5) {
        A a;
        B b;
        printf("%d\n", b.f() + notthere(4) + a.g());
    }
    puts("ok");
}
