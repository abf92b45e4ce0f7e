/**
 * Turns a free-text question into search terms: queryTerms splits it into lower-case words, adds
 * base forms through expandQueryWord, and then drops stop words, single characters and duplicates.
 */
const stopWords = new Set(
  `a an and are code file files find flow for from how identify implementation including in
  involved is key of package packages part project related repo repository source start starting
  symbol symbols the they to trace where workspace`.split(/\s+/),
);

/** The forms of a word that also search for its base form. */
const baseForms: [base: string, forms: RegExp][] = [
  ["create", /^creat(es|ed|ing|ions?)$/],
  ["save", /^sav(es|ed|ing)$/],
  ["submit", /^submitt?(s|ed|ing)?$/],
  ["persist", /^persist(s|ed|ing|ence)$/],
  ["update", /^updat(es|ed|ing)$/],
  ["delete", /^delet(es|ed|ing|ion)$/],
  ["send", /^sen(ds|t|ding)$/],
];
const pluralNoun = /^(action|client|component|handler|hook|route|service|type|view)s$/;

export function queryTerms(query: string): string[] {
  // The split at camel case must come before lower-casing, which erases the boundary: savedFilters
  // gives saved, save and filters.
  const words = query
    .replace(/(\p{Ll})(\p{Lu})/gu, "$1 $2")
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}]+/u);
  const terms = words
    .flatMap(expandQueryWord)
    .filter((term) => term.length > 1 && !stopWords.has(term));
  return [...new Set(terms)];
}

function expandQueryWord(word: string): string[] {
  // A base form may equal the word, as for submit; the Set in queryTerms drops the second.
  const base = baseForms.find(([, forms]) => forms.test(word))?.[0] ?? pluralNoun.exec(word)?.[1];
  return base ? [word, base] : [word];
}
