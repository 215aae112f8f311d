"""Lists what users see of the library: exports.py INCLUDE_FOLDER VERSION_SCRIPT LIST

That is all that the headers declare outside of classes, and the calls and callbacks of their tables.
"""
import pathlib
import re
import sys

from declarations import declarations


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
