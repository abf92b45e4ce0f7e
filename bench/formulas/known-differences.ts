/**
 * Explains results on which LibreOffice is expected to differ, by a list of rules searched from
 * the top. Some rules look only at the formula, and so cover whatever the two results are; others
 * look at the results themselves. A difference that no rule covers gets undefined, which
 * compare.ts reports as unexplained.
 */
interface Difference {
  /**
   * Without the equals sign in front, so a pattern such as ^(IF|NOT) meets the name of the
   * function.
   */
  formula: string;
  /**
   * As resultsIn writes it: texts stand in quotation marks, so a bare #NUM! is the error and not a
   * text that reads so.
   */
  ours: string;
  theirs: string;
}

/** Where LibreOffice differs from the program that the file format comes from. */
const reasons: [reason: string, applies: (difference: Difference) => boolean][] = [
  [
    "it takes TRUE in a file for the number 1, which SUM counts",
    ({ formula }) => /\bA7\b|TRUE[>)]|=FALSE|A1:D10/.test(formula),
  ],
  [
    "it has errors of its own, and writes them as #VALUE!",
    ({ ours, theirs }) => theirs === "#VALUE!" && /^#(NUM!|REF!|DIV\/0!)$/.test(ours),
  ],
  ["it has dates before 1900", ({ formula }) => /^[A-Z]+\(A2\b/.test(formula)],
  [
    "it calculates 0^0 and odd roots of negative numbers",
    ({ formula }) => /\^|POWER/.test(formula),
  ],
  ["it takes the text 12 for a condition", ({ formula }) => /^(IF|NOT)\(A4\b/.test(formula)],
  [
    "it fails where SWITCH compares a number with a text",
    ({ formula }) => formula.startsWith("SWITCH"),
  ],
  ["it returns a criterion that is an error", ({ theirs }) => theirs === "#N/A"],
  [
    "an empty cell looks for an empty text there",
    ({ formula }) => /LOOKUP\(A5|MATCH\(A5/.test(formula),
  ],
  ["it tells the text 12 from the number", ({ formula }) => formula === "COUNTIF(B1:B10,12)"],
  ["it ranks numbers that are not in the list", ({ formula }) => formula === "RANK(8,C1:C10)"],
  ["it cuts columns of unequal length", ({ formula }) => /^SUMPRODUCT.*C1:C5\)$/.test(formula)],
  ["it finds no empty text", ({ formula }) => formula === 'FIND("","abc")'],
  ["it has another error for a missing sheet", ({ formula }) => formula === "Other!A1"],
  ["not every version knows XLOOKUP", ({ theirs }) => theirs === "#NAME?"],
];

/**
 * The first match wins, so the order decides which reason is given: SWITCH(A7,…) meets the rule
 * for A7 before the one for SWITCH. For the count in compare.ts it matters only whether there is
 * one.
 */
export const reasonFor = (difference: Difference): string | undefined =>
  reasons.find(([, applies]) => applies(difference))?.[0];
