/*
 * Answers whether a version has a release note by asking the documentation site for the page's
 * headers. A page that answers with success gives its address; a missing page, another status or a
 * failed connection all give `exists: false` and differ only in the log. Only an empty version is
 * reported to the caller as an error.
 */
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { ContractOutput } from "#bridge/shared/contract.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "../service-addresses.ts";

const log = createLogger("release_note_handlers");

type ReleaseNote = ContractOutput<typeof systemContracts.doesReleaseNoteExist>;

export interface ReleaseNoteOptions {
  mode?: ReturnType<typeof buildMode>;
  /** The documentation site's base address; null when there is none. */
  site?: string | null;
}

export function registerReleaseNoteHandlers(options: ReleaseNoteOptions = {}): void {
  // The options are passed on as given; their defaults are worked out anew at each request.
  registerContractHandler(systemContracts.doesReleaseNoteExist, (_event, { version }) =>
    findReleaseNote(version, options),
  );
  log.debug("Registered release note IPC handlers");
}

/** Any trouble with the network means that there is no note to show. */
async function findReleaseNote(
  version: string,
  { mode = buildMode(), site = serviceAddress("documentation") }: ReleaseNoteOptions,
): Promise<ReleaseNote> {
  // Stands outside the `try`, so this error reaches the caller instead of becoming "no note".
  if (!version) throw new VelkrinStudioError("Invalid version provided", ErrorKind.Validation);
  if (mode === "test" || site === null) return { exists: false };
  const url = `${site}/docs/releases/${version}`;
  log.debug(`Checking for release note at: ${url}`);
  try {
    // HEAD spares the page's body. `fetch` rejects only when no response comes, so a 404 or 500
    // arrives here with `ok` false and goes on to the status check.
    const { ok, status } = await fetch(url, { method: "HEAD" });
    if (ok) {
      log.debug(`Release note found for version ${version} at ${url}`);
      return { exists: true, url };
    }
    if (status === 404) log.debug(`Release note not found for version ${version} at ${url}`);
    else log.warn(`Unexpected status code ${status} when checking for release note: ${url}`);
  } catch (error) {
    log.error(`Error fetching release note for version ${version} at ${url}:`, error);
  }
  return { exists: false };
}
