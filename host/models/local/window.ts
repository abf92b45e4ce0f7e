/** In tokens: room for a turn with tools. More of it takes memory that many computers lack. */
const usualWindow = 32_768;
/** Code has fewer than prose. A Greek or Chinese character has several bytes, and more tokens. */
export const bytesPerToken = 3.5;
/** About what providers count for a picture. */
export const pictureTokens = 1500;
/** Kept for the answer. */
const answerRoom = 4096;

/**
 * The context window that a model on this machine should have. It grows in doublings, because the
 * server loads the model anew for each change.
 */
export function fitWindow({
  loaded = 0,
  largest = Infinity,
  needed = 0,
}: {
  /** The window that the model has now. */
  loaded?: number | undefined;
  largest?: number | undefined;
  needed?: number;
}): number {
  let window = Math.max(usualWindow, loaded);
  while (window < Math.min(needed, largest)) window *= 2;
  return Math.min(window, largest);
}

/** How many tokens a call may take. */
export function estimateCall({
  prompt,
  tools,
}: {
  prompt: object;
  tools?: object | undefined;
}): number {
  let pictures = 0;
  const text = JSON.stringify([prompt, tools], (_, value: unknown) => {
    if (!isPicture(value)) return value;
    pictures++;
    return "";
  });
  return countTokens(text) + pictures * pictureTokens + answerRoom;
}

const isPicture = (value: unknown) =>
  typeof value === "object" && value !== null && "mediaType" in value && "data" in value;

/**
 * Many models read each digit by itself, and the sign after a number: a table of amounts has more than twice the tokens
 * of a program of the same length. So have records of short fields, for the signs between these, and names whose
 * letters have marks, as in Lithuanian, where each mark breaks a word up. Those of German or French they know better.
 */
export function countTokens(text: string): number {
  let single = 0;
  let pieces = 0;
  let [isInNumber, isAfterSign] = [false, false];
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    const isDigit = code >= 48 && code <= 57;
    const isLetter = (code | 32) >= 97 && (code | 32) <= 122;
    const isSign = code > 32 && code < 127 && !isDigit && !isLetter;
    if (isDigit || isInNumber) single++;
    if (isLetter) pieces += 1 / 4;
    else if (isDigit || code === 10 || (isSign && !isAfterSign)) pieces++;
    else if (code >= 0xc0 && code < 0x250) pieces += code < 0x100 ? 1 : 2;
    [isInNumber, isAfterSign] = [isDigit, isSign];
  }
  const byLength = (Buffer.byteLength(text) - single) / bytesPerToken + single;
  return Math.ceil(Math.max(byLength, pieces));
}
