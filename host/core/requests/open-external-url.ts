import { createLoggedIpcHandle } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { Shell } from "#host/desktop/types.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { getUserDataPath } from "../folders.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "../service-addresses.ts";
import { registerLinuxProtocolHandler, thisLaunch } from "../url-handler/linux.ts";

const log = createLogger("shell_handlers");

export interface OpenExternalUrlOptions {
  /** Nothing is opened while a test drives the application. */
  isEndToEndRun?: boolean;
  /** The product's web site, whose links lead back to the application. */
  site?: string | null;
  /** Makes this very instance the one that opens the application's links. */
  registerLinks?(): Promise<void>;
}

/** Opens a web link in the user's default browser. */
export function registerOpenExternalUrl(
  shell: () => Pick<Shell, "openExternal">,
  {
    isEndToEndRun = buildMode() === "test" &&
      process.env.VELKRIN_STUDIO_E2E_PORT_BLOCK_INDEX !== undefined,
    site = serviceAddress("documentation"),
    registerLinks = () => registerLinuxProtocolHandler(getUserDataPath()),
  }: OpenExternalUrlOptions = {},
): void {
  const handle = createLoggedIpcHandle("shell_handlers");
  handle("open-external-url", async function openExternalUrl(_event, url) {
    if (typeof url !== "string" || url === "")
      throw new VelkrinStudioError("No URL provided.", ErrorKind.External);
    if (!/^https?:\/\//.test(url))
      throw new Error(`Attempted to open invalid or non-http URL: ${url}`);
    if (isEndToEndRun) {
      log.debug("Active E2E run: skipped opening external URL:", url);
      return;
    }
    // Another installation may have taken the links over since the start.
    if (!thisLaunch.isPackaged && isProductSiteUrl(url, site)) await registerLinks();
    await shell().openExternal(url);
    log.debug("Opened external URL:", url);
  });
}

function isProductSiteUrl(url: string, site: string | null): boolean {
  const domain = site && URL.parse(site)?.hostname;
  const host = URL.parse(url)?.hostname;
  return Boolean(domain && host && (host === domain || host.endsWith(`.${domain}`)));
}
