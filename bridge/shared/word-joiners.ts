/**
 * An invisible sign that joins or parts letters, where it belongs to a word, as in Sinhala "ශ්‍රී" and Persian
 * "می‌خواهم". Among Latin letters it changes nothing. For patterns with the flag "v".
 */
export const joinerOfWord = String.raw`(?<=[[\p{L}\p{M}]--[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\uFE0E\uFE0F\u20E3]])[\u200C\u200D]`;

/** Languages that write no blanks between their words part them by an invisible sign, at which a line can break. */
export const breakOfLine = String.raw`(?<=[\p{Script=Khmer}\p{Script=Lao}\p{Script=Myanmar}\p{Script=Thai}])\u200B`;

const leftward = String.raw`[\p{Script=Arabic}\p{Script=Hebrew}]`;

/** Gives the signs and numbers of an Arabic or Hebrew text their place, as in "د.ب.". Text processors write it. */
export const directionOfText = String.raw`(?<=${leftward}[^\p{L}\n]{0,20})[\u061C\u200E\u200F]|[\u061C\u200E\u200F](?=${leftward})`;

/** What parts the words of a name. An emoji may end with invisible signs. */
export const betweenWords = new RegExp(
  String.raw`(?:(?!${joinerOfWord})[^\p{N}[[\p{L}\p{M}]--[\uFE0E\uFE0F\u20E3]]])+`,
  "gv",
);
