import { betweenWords } from "./word-joiners.ts";

/**
 * Names a skill's file, and calls the skill after "/" in a prompt, which takes letters and digits of every
 * script. Empty for an invalid name.
 */
export function skillSlug(name: string): string {
  // In small letters, a Turkish "İ" would be an "i" with a second dot.
  const small = name.normalize("NFC").replaceAll("İ", "i").toLowerCase();
  return small.replaceAll(betweenWords, "-").replaceAll(/^-|-$/g, "");
}
