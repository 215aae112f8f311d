"""Writes CALL(name) for each exported call that the files define: list_entry_points.py EXPORTS OUTPUT FILE..."""
import pathlib
import re
import sys

exports, output, *files = map(pathlib.Path, sys.argv[1:])
found = {name for file in files for name in re.findall(r'\w+', file.read_text())}
names = found & set(exports.read_text().split()) - {'UpdateLogFilePrintfGuts'}  # nobody can make up a va_list
output.write_text(''.join(f'CALL({name})\n' for name in sorted(names)))
