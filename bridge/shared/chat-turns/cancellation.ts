/**
 * Marks an answer as stopped, and detects or strips that mark. Trailing whitespace is ignored
 * throughout, and an answer that already ends with the marker does not get a second one.
 */
const CANCELLATION_MARKER = "[Response cancelled by user]";

export function endsWithCancellationMarker(text: string): boolean {
  return text.trimEnd().endsWith(CANCELLATION_MARKER);
}

export function appendCancellationMarker(text: string): string {
  const partial = text.trimEnd();
  if (endsWithCancellationMarker(partial)) return partial;
  // An answer with no text becomes the marker alone, without a blank line before it.
  return partial === "" ? CANCELLATION_MARKER : `${partial}\n\n${CANCELLATION_MARKER}`;
}

/** The answer as far as it came. */
export function stripCancellationMarker(text: string): string {
  if (!endsWithCancellationMarker(text)) return text;
  return text.trimEnd().slice(0, -CANCELLATION_MARKER.length).trimEnd();
}
