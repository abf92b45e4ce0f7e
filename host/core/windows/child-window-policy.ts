/*
 * Decides from the request and a list of origins whether a child window may open. Frame name,
 * target URL, opener and window features must all pass. Features are split into names and values,
 * and for the names listed here a value that cannot be read as a flag counts against the request.
 */
import { pageOrigin } from "#host/desktop/server/access.ts";
import type { WindowOpenRequest } from "#host/desktop/types.ts";

/**
 * Entries here and in the sets below are in lower case, because names are lowered before the
 * lookup.
 */
const framesOfTheOpener = new Set(["_parent", "_self", "_top", "_unfencedtop"]);
const grants = new Set([
  "allowrunninginsecurecontent",
  "nodeintegration",
  "nodeintegrationinsubframes",
  "nodeintegrationinworker",
  "webviewtag",
]);
const protections = new Set(["contextisolation", "sandbox", "websecurity"]);
const flagValues = new Map([
  ["", true],
  ["1", true],
  ["true", true],
  ["yes", true],
  ["0", false],
  ["false", false],
  ["no", false],
]);

/** Whether the previewed app may open this window; the product page itself opens none. */
export function decideChildWindowOpen(
  { url, frameName, features, referrer }: WindowOpenRequest,
  makerSiteOrigins: readonly string[],
): boolean {
  // The referrer has to pass `isHttpUrl` before its origin is taken: `new URL` throws on text that
  // does not parse.
  return (
    !framesOfTheOpener.has(frameName.trim().toLowerCase()) &&
    !["\0", "\r", "\n"].some((character) => frameName.includes(character)) &&
    (isHttpUrl(url) || isOfOpener(url)) &&
    isHttpUrl(referrer) &&
    ![pageOrigin, ...makerSiteOrigins].includes(new URL(referrer).origin) &&
    !hasDangerousWindowFeatures(features)
  );
}

/** Apps write printouts into an empty window, or open a file that they have just made. */
const isOfOpener = (url: string) => url === "about:blank" || url.startsWith("blob:");

function isHttpUrl(url: string): boolean {
  // `URL.parse` gives null for a malformed URL, which ends as false here instead of an exception.
  const protocol = URL.parse(url)?.protocol;
  return protocol === "http:" || protocol === "https:";
}

function hasDangerousWindowFeatures(features: string): boolean {
  return features.split(",").some((item) => {
    // The value is joined again below, so `sandbox=a=b` is read as "a=b", which is no known flag,
    // and is refused.
    const [name = "", ...value] = item.split("=");
    const key = name.trim().toLowerCase();
    const flag = parseWindowFeatureFlag(value.join("="));
    // `contextIsolation=perhaps` parses to undefined and is refused, as `nodeIntegration=perhaps`
    // is; `width=300` is in neither set and passes.
    return (
      key === "preload" ||
      (grants.has(key) && flag !== false) ||
      (protections.has(key) && flag !== true)
    );
  });
}

function parseWindowFeatureFlag(value: string): boolean | undefined {
  return flagValues.get(value.trim().toLowerCase());
}
