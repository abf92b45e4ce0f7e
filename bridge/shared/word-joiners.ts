/**
 * An invisible sign that joins or parts letters, where it belongs to a word, as in Sinhala "ශ්‍රී" and Persian
 * "می‌خواهم". Among Latin letters it changes nothing. For patterns with the flag "v".
 */
export const joinerOfWord = String.raw`(?<=[[\p{L}\p{M}]--[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\uFE0E\uFE0F\u20E3]])[\u200C\u200D]`;

/** Languages that write no blanks between their words part them by an invisible sign, at which a line can break. */
export const breakOfLine = String.raw`(?<=[\p{Script=Khmer}\p{Script=Lao}\p{Script=Myanmar}\p{Script=Thai}])\u200B`;

/** What parts the words of a name. An emoji may end with invisible signs. */
export const betweenWords = new RegExp(
  String.raw`(?:(?!${joinerOfWord})[^\p{N}[[\p{L}\p{M}]--[\uFE0E\uFE0F\u20E3]]])+`,
  "gv",
);
