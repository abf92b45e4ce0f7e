// Where the user has pressed something himself, or let the agent write, he may be signed in, also after a restart.
// That mostly holds for a whole domain: who signs in at accounts.example.com has his files at drive.example.com.
import { isIP } from "node:net";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";

const mostSites = 500;

/** Such as "example.com" or "example.co.uk". */
const domain = /[^.]+\.(?:(?:ac|co|com|edu|gov|gob|net|ne|or|org)\.[a-z]{2}|[^.]+)$/;

const siteOf = (hostname: string): string =>
  (isIP(hostname) === 0 && domain.exec(hostname)?.[0]) || hostname;

/** Earlier versions of the application noted whole names, with their ports. */
export const isUsedSite = ({ hostname }: URL): boolean =>
  readSettings().usedSites?.some(
    (site) => siteOf(site.replace(/:\d+$/, "")) === siteOf(hostname),
  ) ?? false;

export function noteUsedSite(address: string): void {
  const page = URL.parse(address);
  if (!page?.host || isUsedSite(page)) return;
  writeSettings({
    usedSites: [...(readSettings().usedSites ?? []), siteOf(page.hostname)].slice(-mostSites),
  });
}

/** The pages to which presses and redirects have led the agent, since it last chose one itself. */
let way: URL[] = [];

export function startWay(): void {
  way = [];
}

/**
 * Who comes back to a site from another one where he may be signed in may have used that account here, too. A button
 * such as "Continue with ..." mostly needs nothing else.
 */
export function followWay(address: string): void {
  const page = URL.parse(address);
  // An empty window has no address.
  if (!page) return;
  const before = way.findLastIndex(({ hostname }) => siteOf(hostname) === siteOf(page.hostname));
  if (before >= 0 && way.slice(before + 1).some(isUsedSite)) noteUsedSite(address);
  way.push(page);
}
