import { loadDataUrl, loadFile } from "./load-file.ts";

/**
 * The rules for the fonts that the page shows, with the fonts in them. The library would copy the rules
 * of each style sheet of another site into the page itself, where they come after the app's own.
 */
export async function embedFonts(): Promise<string> {
  const shown = new Set<string>();
  for (const { family, style, weight, stretch, unicodeRange, status } of document.fonts)
    if (status === "loaded") shown.add(keyOf([family, style, weight, stretch, unicodeRange]));
  if (shown.size === 0) return "";
  const rules = await Promise.all(Array.from(document.styleSheets, findFontRules));
  const used = rules.flat().filter(({ rule }) => {
    const [family = "", ...others] = described.map((name) => rule.style.getPropertyValue(name));
    return shown.has(keyOf([family.replace(/^"(.*)"$/, "$1"), ...others]));
  });
  const texts = await Promise.allSettled(used.map(embedFont));
  return texts.map((text) => (text.status === "fulfilled" ? text.value : "")).join("\n");
}

const described = ["font-family", "font-style", "font-weight", "font-stretch", "unicode-range"];

/** A rule leaves out what is usual. */
const keyOf = (values: string[]) =>
  values.map((value) => value.replace(/^(normal|U\+0-10FFFF)$/, "")).join("|");

interface FontRule {
  rule: CSSFontFaceRule;
  /** The address to which those in the rule are relative. */
  base: string;
}

async function findFontRules(sheet: CSSStyleSheet): Promise<FontRule[]> {
  const base = sheet.href ?? document.baseURI;
  const rules = await readRules(sheet).catch(() => []);
  return (await Promise.all(rules.map((rule) => fontRulesIn(rule, base)))).flat();
}

async function fontRulesIn(rule: CSSRule, base: string): Promise<FontRule[]> {
  if (rule instanceof CSSFontFaceRule) return [{ rule, base }];
  if (rule instanceof CSSImportRule) return rule.styleSheet ? findFontRules(rule.styleSheet) : [];
  if (!(rule instanceof CSSGroupingRule) || rule instanceof CSSStyleRule) return [];
  return (await Promise.all(Array.from(rule.cssRules, (one) => fontRulesIn(one, base)))).flat();
}

/** A page may not read the rules of another site's style sheet, but often its text. */
async function readRules(sheet: CSSStyleSheet): Promise<CSSRule[]> {
  try {
    return [...sheet.cssRules];
  } catch {
    const copy = new CSSStyleSheet();
    copy.replaceSync(await (await loadFile(sheet.href ?? "")).text());
    return [...copy.cssRules];
  }
}

async function embedFont({ rule, base }: FontRule): Promise<string> {
  const sources = rule.style.getPropertyValue("src");
  const urls = Array.from(sources.matchAll(/url\("([^"]*)"\)/g), ([, url = ""]) => url);
  const url = urls.find((one) => /woff2/i.test(one)) ?? urls[0];
  if (url === undefined) return "";
  const embedded = `url("${await loadDataUrl(new URL(url, base).href)}")`;
  return rule.cssText.replace(sources, () => embedded);
}
