// Where the user has pressed something himself, he may be signed in, also after a restart. That mostly holds
// for a whole domain: who signs in at accounts.example.com has his files at drive.example.com.
import { isIP } from "node:net";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";

const mostSites = 500;

/** Such as "example.com" or "example.co.uk". */
const domain = /[^.]+\.(?:(?:ac|co|com|edu|gov|gob|net|ne|or|org)\.[a-z]{2}|[^.]+)$/;

const siteOf = ({ hostname }: URL): string =>
  (isIP(hostname) === 0 && domain.exec(hostname)?.[0]) || hostname;

export const isUsedSite = (page: URL): boolean =>
  readSettings().usedSites?.includes(siteOf(page)) ?? false;

export function noteUsedSite(address: string): void {
  const page = URL.parse(address);
  if (!page?.host || isUsedSite(page)) return;
  writeSettings({
    usedSites: [...(readSettings().usedSites ?? []), siteOf(page)].slice(-mostSites),
  });
}
