"""Writes the table of the calls to components: list_component_calls.py CALLS_FOLDER PART.cpp

The tables in include/kinemo/calls/ say which type of component receives a call, and beside each row what its
parameters are. Here these words become types as other headers spell them; `place` is room that the caller
gives, `Word` whatever only the component itself knows.
"""
import pathlib
import re
import sys

# Parts of a table that only some components answer.
sections = {'Video': "'mhlr', 'vide'", 'Text': "'mhlr', 'text'", 'Sprites': "'mhlr', 'sprt'",
            'Visual contexts': "'kmvc', 0", 'Visual units of every subtype': "'kmvu', 0",
            "Image queues ('ique')": "'kmvu', 'ique'",
            "Image queues of a drawing port ('gviq')": "'kmvu', 'gviq'",
            "The compositor ('vcom')": "'kmvu', 'vcom'",
            "The clock of image sequences (subtype 'icm ')": "'clok', 'icm '"}
general = {'Effects', 'Sample table', 'Chunks in memory'}

kinds = [
    (r'\*(decompress )?parameters|.* table|.*procedure record', 'Word'),  # records that only the library fills
    (r'[&*].*|destination|bytes|room|buffer|(second )?data|records.*|name|text.*|title|copyright|information|'
     r'.*\(Str255.*', 'place'),
    (r'.*\b(data reference|handle to fill.*|data handle|handle|anchor|alias)', 'Handle'),
    (r'(\w+ )?movie', 'Movie'), (r'(only )?track', 'Track'), (r'(\w+ )?media', 'Media'),
    (r'time base', 'TimeBase'), (r'region.*', 'RgnHandle'), (r'matte|pixel map', 'PixMapHandle'),
    (r'description( handle.*)?|source description', 'ImageDescriptionHandle'), (r'port', 'CGrafPtr'),
    (r'device', 'GDHandle'), (r'window', 'WindowRef'), (r'dialog', 'DialogRef'), (r'picture', 'PicHandle'),
    (r'idle manager', 'KMIdleManager'), (r'world', 'GWorldPtr'), (r'visual context', 'KMVisualContext'),
    (r'settings|parameters|atom container|input map', 'KMAtomContainer'), (r'image', 'VIPixelBufferRef'),
    (r'data handler|(its|other) handler|video output|audio context', 'ComponentInstance'),
    (r'.*(procedure|completion|filter).*', 'procedure'),
    (r'.*\b(flags|size|offset|time|duration|count|ID|index|sample|rate|type|property|class|width|height|mode|'
     r'scale|quality|start|end|limit|most|longest|mask|increment|priority|chunk|entry|kind|creator)\b.*',
     'number')]


def kind_of(words):
    words = re.sub(r' or (NULL|0)$| \(may be NULL\)$', '', words)
    return next((kind for pattern, kind in kinds if re.fullmatch(pattern, words)), 'Word')


def rows(header):
    text = header.read_text()
    types = re.findall(r"'(.{4})'", text[:text.index('#pragma')])
    everybody = ['0, 0'] if header.stem == 'standard' else [f"'{each}', 0" for each in types]
    receivers = everybody
    for line in text.splitlines():
        if line.startswith('// ---- '):
            section = line[8:]
            receivers = everybody if section in general else [sections[section]] if section in sections else []
        row = re.match(r'KINEMO_CALL\(\s*-?\w+,\s*(\w+),?\s*(.*?)\)\s*(?:// *(.*))?$', line)
        if not row:
            continue
        widths = [each for each in row[2].split(', ') if each]
        words = re.split(r', ', re.split(r'[;:]', row[3] or '')[0])
        kinds = [kind_of(each) for each in words[:len(widths)]] + ['Word'] * (len(widths) - len(words))
        # What a comment calls "data" is a number all the same where it has no room for an address.
        kinds = ['number' if width.startswith('std::') else kind for width, kind in zip(widths, kinds)]
        if row[1].endswith('MRString'):
            kinds = ['MRStringRef' if each == 'text' else kind for each, kind in zip(words, kinds)]
        parameters = ''.join(f', "{each}"' for each in ['receiver'] + kinds)
        for receiver in receivers:
            yield f'    {{{receiver}, {row[1]}Selector, CALL({row[1]}{parameters})}},\n'


folder, part = map(pathlib.Path, sys.argv[1:])
lines = [row for header in sorted(folder.glob('*.h')) if header.stem != 'call' for row in rows(header)]
part.write_text('#include "component_calls.h"\n#include "kinemo/calls.h"\n\n'
                'static const ComponentCall calls[] = {\n' + ''.join(lines) + '};\n\n'
                'std::span<const ComponentCall> componentCalls() { return calls; }\n')
