/** Gives quoted tags a fullwidth "<", so that they neither open nor close an element. */
export function escapeVelkrinTags(text: string): string {
  return text.replaceAll(/<(?=\/?(?:velkrin-studio|think(?:ing)?>))/gi, "＜");
}
