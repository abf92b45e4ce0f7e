export const maxSheetRows = 1_048_576;
export const maxSheetColumns = 16_384;

/** 1 is "A", 27 is "AA". */
export function columnLettersFromOne(column: number): string {
  let letters = "";
  for (let rest = column; rest > 0; rest = Math.floor((rest - 1) / 26))
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  return letters;
}

/** The column of a reference such as "B3", counted from 1; 0 when it begins with no letter. */
export function columnFromOne(reference: string): number {
  let column = 0;
  for (let at = 0; at < reference.length; at++) {
    const letter = (reference.charCodeAt(at) | 0x20) - 96;
    if (letter < 1 || letter > 26) break;
    column = column * 26 + letter;
  }
  return column;
}
