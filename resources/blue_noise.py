# Thresholds for dithering, 64 x 64 numbers from 0 to 255 that repeat without a seam. Points with similar thresholds lie
# as far from each other as can be: each next point goes where those before it are felt the least.
def blue_noise(side=64, reach=7):
    def weight(x, y):
        return 2.718281828 ** (-(x * x + y * y) / 4.5)

    around = [(x, y, weight(x, y)) for x in range(-reach, reach + 1) for y in range(-reach, reach + 1)]
    # Without a little disorder at the start the points would form a grid.
    felt, number = [], 1
    for _ in range(side * side):
        number = number * 48271 % 2147483647
        felt.append(number / 2147483647 * 0.01)
    thresholds = bytearray(side * side)
    for rank in range(side * side):
        place = felt.index(min(felt))
        thresholds[place] = rank * 256 // (side * side)
        for x, y, force in around:
            felt[(place // side + y) % side * side + (place + x) % side] += force
        felt[place] += 1e9
    return thresholds


resource("blue", -19199, blue_noise())
