/** What parts the words of a slug. Of Latin words it keeps only A to Z, of those in other scripts all. */
const betweenWords =
  /[^a-z0-9[[\p{L}\p{M}]--[\p{Script=Latin}\u0300-\u036F\uFE0E\uFE0F\u20E3]]]+/gv;

/** Names a skill's file, and calls the skill after "/" in a prompt. Empty for an invalid name. */
export function skillSlug(name: string): string {
  return name.normalize("NFC").toLowerCase().replaceAll(betweenWords, "-").replaceAll(/^-|-$/g, "");
}
