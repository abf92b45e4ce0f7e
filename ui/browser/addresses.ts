import type { BrowserAutomationEvent } from "#bridge/contracts/browser.ts";
import { browserSearchUrl } from "#bridge/shared/browser-addresses.ts";
import { phrase } from "#ui/base/translations/translator.ts";

const webScheme = /^https?:\/\//i;
/** In scripts without blanks between words, a question may look the same: that is rather a search. */
const hostAndPath =
  /^[\w\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}.-]+\.(xn--[a-z\d-]+|[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}]{2,})(:\d+)?([/?#].*)?$/iu;
/** An address on this machine or its network, where hardly any server has a certificate. */
const localHostAndPath =
  /^(localhost|[\w-]+\.(localhost|local)|\d+(\.\d+){3}|\[[\da-f:]+\]|[\w-]+(?=:\d))(:\d+)?([/?#].*)?$/i;

export function isBrowserAddress(typed: string): boolean {
  const text = typed.trim();
  return [webScheme, localHostAndPath, hostAndPath].some((form) => form.test(text));
}

/** What is neither an address nor a host name is a search. */
export function normalizeBrowserAddress(typed: string, homePage?: string): string {
  const text = typed.trim();
  if (webScheme.test(text)) return text;
  if (localHostAndPath.test(text)) return `http://${text}`;
  return hostAndPath.test(text) ? `https://${text}` : browserSearchUrl(text, homePage);
}

export function browserHostLabel(url: string): string {
  const hostname = URL.parse(url)?.hostname.replace(/^www\./, "");
  return hostname ?? String(phrase("home:browser.searchOrEnterAddress"));
}

/** The page that an operation works on, if its event tells. */
export function automationEventUrl({ url, tool, args }: BrowserAutomationEvent): string | null {
  if (url) return url;
  if (typeof args.url === "string" && webScheme.test(args.url)) return args.url;
  const isSearch = tool === "search_google" && typeof args.query === "string";
  return isSearch ? browserSearchUrl(String(args.query)) : null;
}
