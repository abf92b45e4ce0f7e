const rightToLeftScripts =
  /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u;

/** The share of the letters that run from right to left. */
function shareRunningLeft(text: string): number {
  // Long documents are mostly without any.
  if (!rightToLeftScripts.test(text)) return 0;
  const letters: string[] = text.match(/\p{L}/gu) ?? [];
  return letters.filter((letter) => rightToLeftScripts.test(letter)).length / letters.length;
}

/** Of a whole document, or of all that stands around a text. */
export const isMostlyRightToLeft = (text: string): boolean => shareRunningLeft(text) > 1 / 2;

/**
 * Whether a text runs from right to left, as Hebrew and Arabic do: its first letter decides. Among texts
 * that run so, a good part of its letters is enough: "IBM pays Dell", said in Hebrew, would else read as
 * if Dell paid.
 */
export const isRightToLeft = (text: string, isAmongSuch = false): boolean =>
  rightToLeftScripts.test(/\p{L}/u.exec(text)?.[0] ?? "") ||
  (isAmongSuch && shareRunningLeft(text) > 1 / 3);
