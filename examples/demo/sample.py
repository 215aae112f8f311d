"""Writes a small movie file: two seconds long, without tracks yet."""
import pathlib
import struct
import sys


def atom(type, data):
    return struct.pack(">I4s", 8 + len(data), type) + data


time_scale, duration = 600, 1200
normal_rate, full_volume = 0x10000, 0x100
no_matrix = struct.pack(">9i", 0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000)
header = struct.pack(">5IIH10x", 0, 0, 0, time_scale, duration, normal_rate, full_volume) + no_matrix
header += struct.pack(">7I", 0, 0, 0, 0, 0, 0, 1)  # preview, poster, selection, current time; next track

file = pathlib.Path(sys.argv[1])
file.parent.mkdir(exist_ok=True)
file.write_bytes(
    atom(b"ftyp", struct.pack(">4sI4s12x", b"km  ", 0x20050300, b"km  "))
    + atom(b"wide", b"")
    + atom(b"mdat", b"")
    + atom(b"moov", atom(b"mvhd", header))
)
