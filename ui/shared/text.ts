/** Cuts a text at the last blank that lets it fit; the dots come on top of the maximum. */
export function truncateAtWord(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  const blank = text.lastIndexOf(" ", maxLength);
  return `${text.slice(0, blank > 0 ? blank : maxLength)}...`;
}

/** "extra-high" becomes "Extra High". */
export function titleCaseWords(text: string): string {
  return text
    .split(/[-_\s]+/)
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(" ");
}
