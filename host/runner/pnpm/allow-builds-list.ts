/*
 * Supplies the package names whose build scripts may run, from a fetched list if a valid one can
 * be had and from the built-in list otherwise. The text format is one name per line, with `#`
 * lines for headers and comments. The promise of the fetched list is kept in `remote`, so that
 * calls made at the same time share one request, and any failure ends in null and so in the
 * built-in list.
 */
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { builtInDataVersion, builtInPackages } from "./built-in-allow-builds.ts";

const log = createLogger("socket_firewall");

/** The packages whose build scripts pnpm may run without asking. */
interface AllowBuildsList {
  schema: "v1";
  dataVersion: string;
  channel: "local" | "remote";
  packages: string[];
}

/** Begins the headers of a list. */
const listName = "velkrin-studio-default-allow-builds";

const fetchTimeoutMs = 5_000;
const maxListLength = 256 * 1024;
const cacheLifetimeMs = 60 * 60_000;

function builtInAllowBuildsList(): AllowBuildsList {
  const packages = sortedNames(builtInPackages);
  return { schema: "v1", dataVersion: builtInDataVersion, channel: "local", packages };
}

function parseAllowBuildsList(text: string): AllowBuildsList {
  const lines = text.split("\n").map((line) => line.trim());
  const { schema, dataVersion, channel } = readListHeaders(lines);
  const invalid = (expected: string) =>
    new Error(`Invalid default pnpm allow-builds list. Expected ${expected}.`);
  if (schema !== "v1") throw invalid(`"${listName}-schema=v1"`);
  if (!dataVersion) throw invalid(`"${listName}-data-version"`);
  if (channel !== "local" && channel !== "remote")
    throw invalid(`"${listName}-channel" to be local or remote`);
  // Headers start with `#` too, so they drop out here. Lines were trimmed before, which also takes
  // care of CRLF.
  const packages = sortedNames(lines.filter((line) => line !== "" && !line.startsWith("#")));
  return { schema, dataVersion, channel, packages };
}

function readListHeaders(lines: readonly string[]) {
  const header = (name: string) => {
    const pattern = new RegExp(`^#\\s*${listName}-${name}=(.*)$`);
    // A line that doesn't match adds nothing, and of a repeated header the last wins: after
    // `schema=v1` and then `schema=v2`, the list is refused.
    return lines.flatMap((line) => pattern.exec(line.trim())?.[1] ?? []).at(-1);
  };
  return {
    schema: header("schema"),
    dataVersion: header("data-version"),
    channel: header("channel"),
  };
}

export function sortedNames(names: Iterable<string>): string[] {
  return [...new Set(names)].toSorted((a, b) => a.localeCompare(b));
}

/** The packages on the newest list that there is. */
export async function listedPackages(): Promise<Set<string>> {
  return new Set(((await getRemoteAllowBuildsList()) ?? builtInAllowBuildsList()).packages);
}

let remote: { url: string; list: Promise<AllowBuildsList | null>; expiresAt: number } | undefined;

/** The maker's current list, or null. Callers share a request, and a good list for an hour. */
function getRemoteAllowBuildsList(): Promise<AllowBuildsList | null> {
  const api = serviceAddress("api");
  // An address from the environment goes first; an empty one counts as unset.
  const url =
    process.env.VELKRIN_STUDIO_DEFAULT_APPROVE_BUILDS_URL ||
    (api && `${api}/v1/default-approve-builds.txt`);
  if (!url) return Promise.resolve(null);
  // The address is part of the key, so changing it leads to a new request even within the hour.
  if (remote?.url === url && remote.expiresAt > Date.now()) return remote.list;
  const list = fetchRemoteAllowBuildsList(url).then((fetched) => {
    // A failure isn't kept: the next call after it asks again and does not wait out the hour.
    if (!fetched) remote = undefined;
    return fetched;
  });
  // Set before the request can finish, so callers in the meantime get the same promise, and the
  // reset above can't be overwritten by this line.
  remote = { url, list, expiresAt: Date.now() + cacheLifetimeMs };
  return list;
}

/**
 * Resolves to null on a timeout, a bad status, an oversized text or a parse error, and doesn't
 * reject; the caller's `then` relies on that to clear the cache.
 */
async function fetchRemoteAllowBuildsList(url: string): Promise<AllowBuildsList | null> {
  try {
    const response = await fetch(url, { signal: AbortSignal.timeout(fetchTimeoutMs) });
    const text = await response.text();
    if (!response.ok || text.length > maxListLength) return null;
    const list = parseAllowBuildsList(text);
    // A list that calls itself local is refused here, even when it is well formed.
    return list.channel === "remote" ? list : null;
  } catch (error) {
    log.debug("Failed to fetch remote pnpm allowBuilds list:", error);
    return null;
  }
}
