# A clip by which the speed of the computer is measured: the size of its description, the description, and one frame,
# colours that run from corner to corner.
width, height = 64, 48
description = (u32(86) + code("raw ") + bytes(6) + u16(0, 0, 0) + code("    ") + u32(0, 0x400) + u16(width, height) +
               u32(72 << 16, 72 << 16, width * height * 4) + u16(1) + bytes(32) + u16(32, 0xFFFF))
frame = b"".join(bytes((0, 4 * h, 5 * v, 255 - 4 * h)) for v in range(height) for h in range(width))
resource("tfrm", -19103, u32(86) + description + frame)
