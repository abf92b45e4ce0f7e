/*
 * Keeps a shallow clone of each requested template repository in the user data folder and lends it
 * to a callback. The URL is parsed into an organisation and a name, which decide the folder. Under
 * a lock for that folder, the cached commit is compared with the one GitHub names as HEAD, and a
 * new clone replaces the folder when they differ or nothing readable is cached. The callback runs
 * inside the same lock.
 */
import { mkdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { z } from "zod";
import {
  conflictError,
  externalError,
  notFoundError,
  validationError,
} from "#bridge/shared/errors.ts";
import { renamePath } from "#host/base/rename.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitHubAddresses } from "#host/core/service-addresses.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import { runGit } from "#host/git/run.ts";

const log = createLogger("createFromTemplate");

const commitSchema = z.object({ sha: z.string() });

interface Repository {
  organisation: string;
  name: string;
}

/**
 * Hands over the folder with the newest state of a template repository. Nobody else changes it until
 * `use` has ended.
 */
export async function fetchTemplateRepo<T>(
  url: string,
  use: (folder: string) => Promise<T>,
): Promise<T> {
  const repository = parseRepositoryUrl(url);
  const folder = join(getUserDataPath(), "templates", repository.organisation, repository.name);
  // Check, clone and use share one lock, so of several calls at once for an outdated template, the
  // first clones and the next ones find its result.
  return withKeyedLock(`template:${folder}`, async () => {
    if (!(await isUpToDate(folder, repository))) await cloneAnew(repository, folder);
    return use(folder);
  });
}

function parseRepositoryUrl(text: string): Repository {
  const url = new URL(text);
  if (url.protocol !== "https:") throw externalError("Repository URL must use HTTPS.");
  // The host includes a port unless it is the default one, so github.com:8443 is refused too.
  if (url.host !== "github.com")
    throw validationError("Repository URL must be a GitHub URL (https://github.com/...).");
  // Empty parts are dropped, so a trailing slash does no harm. The URL class has already resolved
  // dots: "/acme/../shop" arrives as "/shop" and has too few parts.
  const [organisation, repository, ...rest] = url.pathname.split("/").filter(Boolean);
  if (!organisation || !repository || rest.length > 0)
    throw new Error("Repository URL must have the form https://github.com/org/repo.");
  // With and without ".git", an address leads to the same cache folder.
  const name = repository.replace(/\.git$/, "");
  if (!name) throw new Error("Failed to parse organization or repository name from URL.");
  return { organisation, name };
}

/** Offline, what was fetched before is good enough. */
async function isUpToDate(folder: string, repository: Repository): Promise<boolean> {
  // Null when the folder holds no repository that git can read.
  const cached = await gitResolveRef({ path: folder, ref: "HEAD^{commit}" }).catch(() => null);
  if (cached === null) return false;
  try {
    const isCurrent = (await requestHead(repository)) === cached;
    log.info(`Template ${folder} is ${isCurrent ? "up to date" : "outdated"}`);
    return isCurrent;
  } catch (error) {
    log.warn(`Using ${folder} as it is, since GitHub can't be asked for updates:`, error);
    // This covers every failure of the request, also an error status or an answer without a
    // commit.
    return true;
  }
}

async function requestHead({ organisation, name }: Repository): Promise<string> {
  const api = gitHubAddresses().api;
  const response = await fetch(`${api}/repos/${organisation}/${name}/commits/HEAD`, {
    headers: { "User-Agent": "Velkrin Studio", Accept: "application/vnd.github.v3+json" },
  });
  if (!response.ok) {
    const { status, statusText } = response;
    throw new Error(`GitHub API request failed with status ${status}: ${statusText}`);
  }
  const commit = commitSchema.safeParse(await response.json());
  if (!commit.success) throw notFoundError("SHA not found in GitHub API response.");
  return commit.data.sha;
}

/** The old state stays until the new one is there. */
async function cloneAnew({ organisation, name }: Repository, folder: string): Promise<void> {
  const url = `https://github.com/${organisation}/${name}`;
  // No repository on GitHub has such a name.
  const fresh = `${folder}~new`;
  // An interrupted clone may have left this folder, and git refuses to clone into one that isn't
  // empty.
  await rm(fresh, { recursive: true, force: true });
  await mkdir(dirname(folder), { recursive: true });
  const args = ["clone", "--depth", "1", "--single-branch", "--", url, fresh];
  // Git then fails at once where it would otherwise ask for a login in the terminal and wait.
  const env = { GIT_TERMINAL_PROMPT: "0" };
  const { exitCode, stderr } = await runGit(args, dirname(folder), { env });
  if (exitCode !== 0) {
    log.error(`Failed to clone ${url}:`, stderr);
    // Git's own words also name the folder of the cache.
    const reason = /^fatal: (?:unable to access '[^']*': )?(.*)$/m.exec(stderr)?.[1];
    throw conflictError(
      `The template ${organisation}/${name} could not be fetched${reason ? ` (${reason})` : ""}.`,
    );
  }
  // A folder can't be renamed onto one that has contents. If the process ends between these two
  // steps, nothing is cached and the next call clones again.
  await rm(folder, { recursive: true, force: true });
  await renamePath(fresh, folder);
}
