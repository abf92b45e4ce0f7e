/** A "/" command holds letters and digits of every script. An emoji may end with invisible signs. */
const betweenWords = /[^\p{N}[[\p{L}\p{M}]--[\uFE0E\uFE0F\u20E3]]]+/gv;

/** Names a skill's file, and calls the skill after "/" in a prompt. Empty for an invalid name. */
export function skillSlug(name: string): string {
  // In small letters, a Turkish "İ" would be an "i" with a second dot.
  const small = name.normalize("NFC").replaceAll("İ", "i").toLowerCase();
  return small.replaceAll(betweenWords, "-").replaceAll(/^-|-$/g, "");
}
