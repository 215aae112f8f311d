"""What the C++ headers of this project declare."""
import re


def declarations(text):
    """What stands outside of all braces but those of extern "C", without comments, macros and tables of calls."""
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
