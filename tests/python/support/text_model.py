"""Full-text search in plain Python, as the reference for the tests.

Outside ASCII it knows the word boundaries only of letters, digits, CJK, and points and apostrophes inside words.
"""

import ctypes
import functools
import re
import unicodedata

from numpy import float32

# Other logarithms round differently in the last bit.
logf = ctypes.CFUNCTYPE(ctypes.c_float, ctypes.c_float)(("logf", ctypes.CDLL("libm.so.6")))

CJK = "\u3040-\u30ff\u31f0-\u31ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff"
LETTER = rf"[^\W\d_{CJK}]"
WORD = re.compile(rf"[{CJK}]|(?:[^\W{CJK}]|(?<={LETTER})[.'](?={LETTER})|(?<=\d)[.,'](?=\d))+")


def analyze(*columns):
    """Returns the tokens, with None between columns, and the set of all terms."""
    tokens, ngrams = [], set()
    for text in columns:
        text = "".join(character.lower() for character in unicodedata.normalize("NFKC", text or ""))
        words = re.findall(r"\w+", text) if text.isascii() else WORD.findall(text)
        words = [word for word in words if len(word) > 1 or re.match(f"[{CJK}]", word)]
        tokens += [None] * bool(tokens and words) + words
        ngrams |= {ngram for n in (2, 3) for ngram in re.findall(f"(?=([{CJK}]{{{n}}}))", text)}
    return tokens, ngrams | set(tokens) - {None}


@functools.cache
def distance(a, b):
    row = list(range(len(b) + 1))
    for i, x in enumerate(a, 1):
        above, row = row, [i]
        for j, y in enumerate(b):
            row.append(min(above[j] + (x != y), above[j + 1] + 1, row[j] + 1))
    return row[-1]


class Model:
    def __init__(self, documents):
        """Takes the texts of the columns by id."""
        self.documents = {id: analyze(*columns) for id, columns in documents.items()}
        self.terms = set().union(*(terms for _, terms in self.documents.values()))

    def holders(self, term):
        return {id for id, (_, terms) in self.documents.items() if term in terms}

    def all_words(self, text, holders=None):
        sets = [(holders or self.holders)(term) for term in analyze(text)[1]]
        return set.intersection(*sets) if sets else set()

    def plain(self, query):
        ids, phrase = self.all_words(query), analyze(query)[0]
        if not re.fullmatch(r'\s*".*"\s*', query):
            return ids
        tokens = {id: self.documents[id][0] for id in ids}
        return {id for id in ids if any(tokens[id][i : i + len(phrase)] == phrase for i in range(len(tokens[id])))}

    @staticmethod
    def groups(query):
        """Returns (positive words, negated words) for each side of OR, or None for a query without operators."""
        if not re.search(r"(?i)(^|\s)(-|(or|and|not)(\s|$))", query):
            return None
        groups = [re.sub(r"(?i)\bnot ", "-", part).split() for part in re.split(r"(?i) or ", query)]
        return [([w for w in g if w[0] != "-" and w.lower() != "and"], [w for w in g if w[0] == "-"]) for g in groups]

    def match(self, query, holders=None):
        if not (groups := self.groups(query)):
            return self.all_words(query, holders) if holders else self.plain(query)
        found = set()
        for positive, negated in groups:
            if positive:
                ids = set.intersection(*(self.all_words(word, holders) for word in positive))
                found |= ids.difference(*map(self.all_words, negated))
        return found

    def score(self, id, words):
        lengths = {id: len(tokens) - tokens.count(None) for id, (tokens, _) in self.documents.items()}
        count = float32(len(lengths))
        average = max(float32(sum(lengths.values())) / count, float32(1))
        saturation = float32(1.2) * (float32(0.25) + float32(0.75) * float32(lengths[id]) / average)
        total = float32(0)
        for term in sorted({token for word in words for token in analyze(word)[0]}):
            some, frequency = float32(len(self.holders(term))), float32(self.documents[id][0].count(term))
            idf = float32(logf(float((count - some + float32(0.5)) / (some + float32(0.5)) + float32(1))))
            total += idf * frequency * float32(2.2) / (saturation + frequency)
        return float(total)

    def search(self, query):
        return sorted(((id, self.score(id, [query])) for id in self.plain(query)), key=lambda hit: (-hit[1], hit[0]))

    def scored_match(self, query):
        words = [word for positive, _ in self.groups(query) or [([query], [])] for word in positive]
        return [(id, self.score(id, words)) for id in sorted(self.match(query))]

    def fuzzy(self, query, min_results=1, threshold=0.7, max_distance=2, max_candidates=20):
        def similar_holders(term):
            near = [(distance(term, other), other) for other in self.terms]
            ranked = sorted((d, -(1 - d / max(len(term), len(t))), -len(self.holders(t)), t) for d, t in near)
            kept = [t for d, similarity, _, t in ranked if d <= max_distance and -similarity >= threshold]
            return set().union(*map(self.holders, kept[: max(max_candidates, 1)]))

        found = self.match(query)
        while len(found) < min_results:
            found = self.match(query, similar_holders)
            if threshold <= 0:
                break
            threshold = max(threshold - 0.1, 0)
        return sorted(found)
