/** Ends an answer that broke off without the user's doing: its stream failed, or the host died. */
const INTERRUPTION_MARKER = "[Response interrupted]";

export function endsWithInterruptionMarker(text: string): boolean {
  return text.endsWith(INTERRUPTION_MARKER);
}

export function appendInterruptionMarker(text: string): string {
  return `${stripInterruptionMarker(text).trimEnd()}\n\n${INTERRUPTION_MARKER}`.trimStart();
}

/** The answer as far as it came. */
export function stripInterruptionMarker(text: string): string {
  if (!endsWithInterruptionMarker(text)) return text;
  return text.slice(0, -INTERRUPTION_MARKER.length).trimEnd();
}

const missingAnswerMarker = "[No response] ";

/** Stands for an answer of which nothing came. */
export const describeMissingAnswer = (reason: string) => missingAnswerMarker + reason;

/** Why nothing came of an answer; undefined for one that says anything itself. */
export function readMissingAnswer(text: string): string | undefined {
  return text.startsWith(missingAnswerMarker) ? text.slice(missingAnswerMarker.length) : undefined;
}
