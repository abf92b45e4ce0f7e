import { pageOrigin } from "./server/access.ts";

/**
 * The product page is served from a fixed origin of the desktop layer. To the rest of the host it
 * is the packaged file, and its routes are paths on the same drive: that is what the trust policy
 * knows. A real file document is never the product page.
 */
export function createToPackagedUrl(packagedUrl: string): (url: string) => string {
  const { pathname: entryPath } = new URL(packagedUrl);
  const entryName = entryPath.slice(entryPath.lastIndexOf("/"));
  const drive = /^\/[a-z]:/i.exec(entryPath)?.[0] ?? "";

  return (url) => {
    const parsed = URL.parse(url);
    if (parsed?.protocol === "file:") return "about:blank";
    if (parsed?.origin !== pageOrigin) return url;
    const { pathname, search, hash } = parsed;
    const path = pathname === "/" || pathname === entryName ? entryPath : drive + pathname;
    return `file://${path}${search}${hash}`;
  };
}
