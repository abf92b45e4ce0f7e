import { plainLocale } from "#bridge/shared/plain-locale.ts";

/**
 * The locale by which this system writes numbers and dates, such as "de-DE". Undefined where only the
 * browser knows: a program that is started from the Dock is told none.
 */
export function findCountryLocale(
  platform = process.platform,
  env = process.env,
): string | undefined {
  if (platform === "win32") return plainLocale();
  const name = [env.LC_ALL, env.LC_NUMERIC, env.LANG].find(Boolean);
  const [, language, country] = /^([a-z]{2,3})(?:_([A-Z]{2}))?(?:[.@]|$)/.exec(name ?? "") ?? [];
  const script = name?.endsWith("@latin") && "Latn";
  return language && [language, script, country].filter(Boolean).join("-");
}
