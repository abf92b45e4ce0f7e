/**
 * Language, script and country of a locale, or of this system. Systems add more, which libraries refuse, as in
 * "sr-RS-latin" and "ca-ES-valencia"; "de-DE-x-lvariant-euro", for de_DE@euro, Intl itself does not take back.
 */
export function plainLocale(locale = new Intl.NumberFormat().resolvedOptions().locale): string {
  const named = locale.replace(/^([a-z]+)(-[A-Z]{2})-latin$/, "$1-Latn$2");
  const parts = /^[a-z]+(?:-[A-Z][a-z]{3}\b)?(?:-(?:[A-Z]{2}|\d{3})\b)?/.exec(named);
  return parts?.[0] ?? "en-US";
}
