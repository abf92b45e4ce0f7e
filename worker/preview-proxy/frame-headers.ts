import type { IncomingHttpHeaders } from "node:http";

/** The window's page is served as morvint-studio.localhost. Browsers reject an IPv6 address here. */
const PROXY_FRAME_ANCESTORS_CSP =
  "frame-ancestors 'self' file: http://localhost:* http://127.0.0.1:* http://morvint-studio.localhost";

/** A response's headers, changed so that the app works in a frame of another site. */
export function headersForFrame(headers: IncomingHttpHeaders): NodeJS.Dict<string | string[]> {
  const cookies = headers["set-cookie"];
  // A browser enforces every policy, so the app's own keep applying beside ours.
  const policies = [headers["content-security-policy"] ?? [], PROXY_FRAME_ANCESTORS_CSP].flat();
  return {
    ...headers,
    ...(cookies && { "set-cookie": cookies.map(rewriteCookieForIframe) }),
    "content-security-policy": policies,
  };
}

/** Browsers accept `SameSite=None` only with `Secure`, and that from localhost without TLS. */
function rewriteCookieForIframe(cookie: string): string {
  const [nameAndValue, ...attributes] = cookie
    .split(";")
    .map((piece) => piece.trim())
    .filter((piece) => piece !== "");
  if (nameAndValue === undefined) return cookie;
  const kept = attributes.filter((piece) => !/^(samesite|secure$|partitioned$)/i.test(piece));
  return [nameAndValue, ...kept, "Secure", "SameSite=None"].join("; ");
}
