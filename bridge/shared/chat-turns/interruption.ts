/** An error as an answer holds it. */
export const toOneLine = (reason: string) => reason.replaceAll(/\s+/g, " ").trim();

/**
 * Begins the last line of an answer that broke off without the user's doing: its stream failed, which
 * the rest of the line explains, or the host died.
 */
const INTERRUPTION_MARKER = "[Response interrupted]";

const startOfLastLine = (text: string) => text.lastIndexOf("\n") + 1;

function endsWithInterruptionMarker(text: string): boolean {
  return text.startsWith(INTERRUPTION_MARKER, startOfLastLine(text));
}

export function appendInterruptionMarker(text: string, reason = ""): string {
  const ending = `${INTERRUPTION_MARKER} ${toOneLine(reason)}`;
  return `${stripInterruptionMarker(text).trimEnd()}\n\n${ending}`.trim();
}

/** The answer as far as it came. */
export function stripInterruptionMarker(text: string): string {
  return endsWithInterruptionMarker(text) ? text.slice(0, startOfLastLine(text)).trimEnd() : text;
}

const missingAnswerMarker = "[No response] ";

/** Stands for an answer of which nothing came. */
export const describeMissingAnswer = (reason: string) => missingAnswerMarker + toOneLine(reason);

/** Why nothing came of an answer; undefined for one that says anything itself. */
export function readMissingAnswer(text: string): string | undefined {
  return text.startsWith(missingAnswerMarker) ? text.slice(missingAnswerMarker.length) : undefined;
}

/** Whether anything came of an answer before it broke off, if it did. */
export const saysAnything = (text: string): boolean =>
  readMissingAnswer(text) === undefined && stripInterruptionMarker(text).trim() !== "";

/** Why an answer is not whole, as far as that is known; undefined for one that is. */
export function readInterruption(text: string): string | undefined {
  return endsWithInterruptionMarker(text)
    ? text.slice(startOfLastLine(text) + INTERRUPTION_MARKER.length).trim()
    : readMissingAnswer(text);
}
