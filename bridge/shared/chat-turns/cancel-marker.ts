/** Ends the text of an answer that the user stopped. */
export const CANCEL_MARKER = "[Response cancelled by user]";

export const isCancelledResponse = (text: string): boolean =>
  text.trimEnd().endsWith(CANCEL_MARKER);

export function stripCancelMarker(text: string): string {
  return isCancelledResponse(text)
    ? text.trimEnd().slice(0, -CANCEL_MARKER.length).trimEnd()
    : text;
}
