// Programs include headers before ours that take short names for themselves, such as Qt's and Xlib's.
typedef unsigned char KeyCode;
#define signals public
#define slots
#define emit
#define foreach(each, all) for (each : all)
#define forever for (;;)

#include <kinemo/kinemo.h>
