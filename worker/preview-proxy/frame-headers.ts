import type { IncomingHttpHeaders } from "node:http";
import { cookieForFrame } from "#bridge/shared/preview-page/cookie-for-frame.ts";

/**
 * Without this, all apps would share one process of the browser, since they differ only by their
 * ports: an endless loop in one of them would leave every preview blank, also after a reload.
 */
export const ownProcess = { "origin-agent-cluster": "?1" };

/**
 * Many servers let a browser keep a style for an hour, or name no time, and then it takes a tenth of the file's
 * age. The page would not show what has just been edited, however often it is loaded.
 */
const keptForGoodOrNever = /\b(?:immutable|no-store)\b/i;

/** A response's headers, changed so that the app works in a frame of another site. */
export function headersForFrame(
  { vary = "", ...headers }: IncomingHttpHeaders,
  /** The page scripts report to whoever has the page in a frame, so no other app may. */
  panelOrigin: string,
  scriptNonce?: string,
): NodeJS.Dict<string | string[]> {
  const cookies = headers["set-cookie"];
  const own = [headers["content-security-policy"] ?? []].flat().join();
  // A browser enforces every policy, so the app's own keep applying beside ours.
  const policies = own.split(",").map((policy) => policyForFrame(policy, scriptNonce));
  return {
    ...headers,
    // There is only one origin here. The page finds its modules in the cache without naming it.
    ...(vary && !/^origin$/i.test(vary) && { vary }),
    ...(!keptForGoodOrNever.test(headers["cache-control"] ?? "") && {
      "cache-control": "no-cache",
    }),
    ...(cookies && { "set-cookie": cookies.map(cookieForFrame) }),
    "content-security-policy": [
      ...policies.filter(Boolean),
      `frame-ancestors 'self' ${panelOrigin}`,
    ],
    ...ownProcess,
  };
}

/** The app's policy without its choice of frames, and with our own scripts where they have a nonce. */
function policyForFrame(policy: string, scriptNonce: string | undefined): string {
  const directives = new Map(
    policy.split(";").flatMap((text) => {
      const [name, ...sources] = text.trim().split(/\s+/);
      return name ? [[name.toLowerCase(), sources] as const] : [];
    }),
  );
  directives.delete("frame-ancestors");
  const scripts = ["script-src-elem", "script-src", "default-src"]
    .map((name) => directives.get(name))
    .find((sources) => sources !== undefined);
  if (scriptNonce && scripts && !allowsInline(scripts)) {
    const kept = scripts.filter((source) => source !== "'none'");
    directives.set("script-src-elem", [...kept, `'nonce-${scriptNonce}'`]);
  }
  return [...directives].map(([name, sources]) => [name, ...sources].join(" ")).join("; ");
}

/** A nonce or hash takes the effect from "unsafe-inline", and would here keep out the app's scripts. */
function allowsInline(sources: readonly string[]): boolean {
  return (
    sources.includes("'unsafe-inline'") &&
    !sources.some((source) => /^'(?:nonce-|sha\d+-|strict-dynamic')/.test(source))
  );
}
