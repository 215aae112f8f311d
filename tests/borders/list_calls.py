"""Writes the table of all calls: list_calls.py EXPORTS INCLUDE_FOLDER PART.cpp...

The names are those that the library exports and those that the host's headers declare. Each comes with the
types of its parameters as its header spells them. The host's calls, and those of headers that say so, are
trusting: every address that they are given must be there.
"""
import collections
import pathlib
import re
import sys

sys.path.append(str(pathlib.Path(__file__).parents[2] / 'cmake'))
from declarations import declarations


def parameter_types(text):
    """'const Rect* place, Word value = 0' gives ['const Rect*', 'Word']."""
    types = []
    for each in re.split(r',(?![^(<]*[)>])', text):
        each = re.sub(r'=.*', '', each).strip()
        if each in ('', 'void', '...'):
            continue
        named = re.fullmatch(r'((?:const |struct )*[\w:<>]+(?: const)?[*& ]*(?:const\*)?)(?:\b\w+(\[\w*\])?)?', each)
        types.append(named[1].strip().replace(' *', '*') if named else 'procedure')
    return types


def codes_of_properties(text, types):
    """The codes that a header names, for calls that take the class and the identifier of a property."""
    takes_property = ['OSType', 'OSType'] in [types[i:i + 2] for i in range(len(types))]
    return sorted(set(re.findall(r"'([!-&(-~ ]{4})'", text))) if takes_property else []


def calls(folder):
    found, seen = {}, collections.Counter()
    other = re.compile(r'using|enum|class|template|namespace|static_assert|typedef|inline constexpr|consteval')
    for header in sorted(folder.rglob('*.h')):
        comments = ' '.join(re.sub(r'\n// *', ' ', header.read_text()).split())
        kind = 'TRUSTING' if folder.name == 'host' or 'every address must be there' in comments.lower() else 'CALL'
        for text in declarations(header.read_text()):
            call = re.fullmatch(r'[\w:<>,*& ]*?[ *&](\w+)\((.*)\)', text)
            if not call or 'operator' in text:
                continue
            seen[call[1]] += 1
            if not other.match(text):
                types = parameter_types(call[2])
                found[call[1]] = kind, types, codes_of_properties(header.read_text(), types)
    # No overloaded ones, and nobody can make up a va_list.
    return {name: call for name, call in found.items() if seen[name] == 1 and 'va_list' not in call[1]}


exports, include, *parts = map(pathlib.Path, sys.argv[1:])
headers = [each for folder in ('kinemo', 'host') for each in sorted((include / folder).rglob('*.h'))]
head = ''.join(f'#include "{each.relative_to(include)}"\n' for each in headers) + '#include "call.h"\n'
library = calls(include / 'kinemo')
table = {name: library[name] for name in exports.read_text().split() if name in library}
table.update(calls(include / 'host'))
del table['haldenComponents']  # plug-ins define it
lines = [f"    {kind}({', '.join([name] + [chr(34) + each + chr(34) for each in types])})"
         + (f".with({{{', '.join(chr(39) + code + chr(39) for code in codes)}}})" if codes else '') + ',\n'
         for name, (kind, types, codes) in sorted(table.items())]
for number, part in enumerate(parts):
    share = lines[number * len(lines) // len(parts):(number + 1) * len(lines) // len(parts)]
    part.write_text(head + '\nstatic const Call calls[] = {\n' + ''.join(share) + '};\n'
                    'static const CallsOfAPart part(calls);\n')
