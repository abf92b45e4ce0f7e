// Where the user has pressed something himself, he may be signed in, also after a restart.
import { readSettings, writeSettings } from "#host/core/settings/index.ts";

const mostSites = 500;

const nameOf = ({ host }: URL) => host.replace(/^www\./, "");

export const isUsedSite = (page: URL): boolean =>
  readSettings().usedSites?.includes(nameOf(page)) ?? false;

export function noteUsedSite(address: string): void {
  const page = URL.parse(address);
  if (!page?.host || isUsedSite(page)) return;
  writeSettings({
    usedSites: [...(readSettings().usedSites ?? []), nameOf(page)].slice(-mostSites),
  });
}
