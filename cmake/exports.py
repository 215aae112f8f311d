"""Lists what users see of the library: exports.py INCLUDE_FOLDER VERSION_SCRIPT LIST

That is all that the headers declare outside of classes, and the calls and callbacks of their tables.
"""
import pathlib
import re
import sys


def declarations(text):
    """What stands outside of all braces but those of extern "C", without comments and macros."""
    text = re.sub(r'//[^\n]*|^KINEMO_\w+\(.*', '', text, flags=re.M)
    text = re.sub(r'^\s*#(?:[^\n]*\\\n)*[^\n]*', '', text, flags=re.M)
    text = text.replace('extern "C" {', '').replace('extern "C"', 'extern')
    text = re.sub(r'__attribute__\(\(.*?\)\)\)?', '', text, flags=re.S)
    outside, depth = [], 0
    for piece in re.split(r'([{}])', text):
        if piece == '{':
            depth += 1
        elif piece == '}':
            outside.append(';' if depth == 1 else '')
            depth = max(depth - 1, 0)
        elif depth == 0:
            outside.append(piece)
    return [' '.join(each.split()) for each in ''.join(outside).split(';')]


def names(text):
    for each in declarations(text):
        if re.match(r'(inline|using|enum|class|template|namespace|static_assert|typedef|constexpr)\b', each):
            continue
        if call := re.match(r'[\w:<>,*& ]*?[ *&](\w+)\(', each):
            yield call[1]
        elif constants := re.match(r'extern const [\w:]+ (.*)', each):
            yield from re.findall(r'(\w+)(?:\[\w*\])?(?:,|$)', constants[1])
    yield from re.findall(r'^KINEMO_CALL\( *-?\w+, *(\w+)', text, flags=re.M)
    for callback in re.findall(r'^KINEMO_CALLBACK\((\w+)', text, flags=re.M):
        yield from (prefix + callback for prefix in ('New', 'Dispose', 'Invoke'))


folder, script, plain = map(pathlib.Path, sys.argv[1:])
found = sorted({name for header in folder.rglob('*.h') for name in names(header.read_text())})
for path, text in ((script, '{\n  global:\n    ' + ';\n    '.join(found) + ';\n  local: *;\n};\n'),
                   (plain, '\n'.join(found) + '\n')):
    if not path.exists() or path.read_text() != text:
        path.write_text(text)
