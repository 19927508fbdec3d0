#!/usr/bin/env python3
"""Writes src/main/lvx_img_readbarcode/eciconv/tables_*.inc from this system's iconv.

Run it by hand when a mapping has to change; the build only reads the files.
"""
import ctypes
import pathlib

FOLDER = pathlib.Path(__file__).resolve().parent.parent / "src/main/lvx_img_readbarcode/eciconv"

libc = ctypes.CDLL(None)
libc.iconv_open.restype = ctypes.c_void_p
libc.iconv_open.argtypes = [ctypes.c_char_p, ctypes.c_char_p]
libc.iconv.restype = ctypes.c_size_t
libc.iconv.argtypes = [ctypes.c_void_p] * 5
FAILED = ctypes.c_size_t(-1).value


class Decoder:
    """Code point of one character's bytes, None when they are no single character."""

    def __init__(self, name):
        self.handle = libc.iconv_open(b"UTF-32BE", name.encode())
        if self.handle == ctypes.c_void_p(-1).value:
            raise SystemExit(f"iconv doesn't know {name}")

    def __call__(self, *values):
        libc.iconv(self.handle, None, None, None, None)
        source = ctypes.create_string_buffer(bytes(values), len(values))
        target = ctypes.create_string_buffer(32)
        at, to = ctypes.c_void_p(ctypes.addressof(source)), ctypes.c_void_p(ctypes.addressof(target))
        left, room = ctypes.c_size_t(len(values)), ctypes.c_size_t(32)
        result = libc.iconv(self.handle, *(ctypes.addressof(word) for word in (at, left, to, room)))
        if result == FAILED or left.value or 32 - room.value != 4:
            return None
        return int.from_bytes(target.raw[:4], "big")


def write(name, entries):
    lines = [", ".join(entries[i:i + 16]) + "," for i in range(0, len(entries), 16)]
    (FOLDER / f"tables_{name}.inc").write_text("\n".join(lines) + "\n")


def grid(decode, leads, trails):
    """Row by row; 0 where the set has no character or one beyond 16 bits."""
    points = (decode(lead, trail) or 0 for lead in leads for trail in trails)
    return [str(point if point < 0x10000 else 0) for point in points]


def single_byte_sets():
    iso = [f"ISO-8859-{part}" for part in (2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 13, 14, 15, 16)]
    for name in ["CP437"] + iso + ["CP1250", "CP1251", "CP1252", "CP1256"]:
        decode = Decoder(name)
        # A byte that the standard leaves undefined stands for itself.
        yield from (str(decode(value) or value) for value in range(0x80, 0x100))


def gb18030_additions(gb18030, gbk, leads, trails):
    for lead in leads:
        for trail in trails:
            point = gb18030(lead, trail)
            private = trail >= 0xA1 and (0xAA <= lead <= 0xAF or lead >= 0xF8) or trail <= 0xA0 and 0xA1 <= lead <= 0xA7
            if point and not gbk(lead, trail) and not private:
                yield f"{{{lead << 8 | trail}, {point}}}"


def gb18030_ranges(gb18030):
    """Four-byte codes of the first plane as {position, code point} of each run that grows by one."""
    expected = None
    for position in range(0x10000):
        point = gb18030(0x81 + position // 12600, 0x30 + position // 1260 % 10, 0x81 + position // 10 % 126,
                        0x30 + position % 10)
        if point != expected:
            yield f"{{{position}, {point or 0}}}"
        expected = point and point + 1


low_trails = [*range(0x40, 0x7F)]
write("single_byte", list(single_byte_sets()))
write("shift_jis", grid(Decoder("SHIFT_JIS"), [*range(0x81, 0xA0), *range(0xE0, 0xEB)],
                        low_trails + [*range(0x80, 0xFD)]))
write("big5", grid(Decoder("BIG5"), range(0xA1, 0xFA), low_trails + [*range(0xA1, 0xFF)]))
write("ksx1001", grid(Decoder("EUC-KR"), range(0xA1, 0xFE), range(0xA1, 0xFF)))
write("gb2312", grid(Decoder("EUC-CN"), range(0xA1, 0xF8), range(0xA1, 0xFF)))
gbk_leads, gbk_trails = range(0x81, 0xFF), low_trails + [*range(0x80, 0xFF)]
write("gbk", grid(Decoder("GBK"), gbk_leads, gbk_trails))
write("gb18030_pairs", list(gb18030_additions(Decoder("GB18030"), Decoder("GBK"), gbk_leads, gbk_trails)))
write("gb18030_ranges", list(gb18030_ranges(Decoder("GB18030"))))
