import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { buildMode } from "#host/base/build-mode.ts";
import type { IpcRequestEvent } from "#host/desktop/types.ts";

/** Which page may call the host: the packaged entry file, and the routes it shows as its own URL. */
interface RendererTrustPolicy {
  packagedRendererEntryPath: string;
  /** Such as "/c:" where paths begin with a drive, else empty. */
  packagedRendererVolumePrefix: string;
}

const routePaths: ReadonlySet<string> = new Set([
  "/",
  "/app-details",
  "/apps",
  "/chat",
  "/library",
  "/library/media",
  "/library/prompts",
  "/library/skills",
  "/library/themes",
  "/planner",
  "/plugins",
  "/settings",
  "/tasks",
  "/templates",
]);
const routePatterns = [/^\/providers\/[^/]+$/, /^\/plugins\/[0-9]+$/];

let policy: RendererTrustPolicy | null = null;

/** Sets the policy for the life of the process; only test builds may set another one later. */
export function configureTrustedRenderer(
  { packagedRendererUrl }: { packagedRendererUrl: string },
  mode = buildMode(),
): void {
  const url = URL.parse(packagedRendererUrl);
  if (!url || !isLocalFile(url))
    throw new Error("The packaged renderer URL must be a local file URL with an empty host.");
  const path = url.pathname;
  const volumePrefix = /^\/[a-z]:/i.exec(path)?.[0].toLowerCase() ?? "";
  // The prefix follows from the path, so equal paths mean equal policies.
  if (policy && mode !== "test" && policy.packagedRendererEntryPath !== path)
    throw new Error("The renderer trust policy cannot be reconfigured.");
  policy = { packagedRendererEntryPath: path, packagedRendererVolumePrefix: volumePrefix };
}

/** True when a page at that URL may call the host. */
export function isTrustedRendererUrl(text: string): boolean {
  const url = URL.parse(text);
  if (!policy || !url || !isLocalFile(url)) return false;
  if (url.pathname === policy.packagedRendererEntryPath) return true;
  const prefix = policy.packagedRendererVolumePrefix;
  if (url.pathname.slice(0, prefix.length).toLowerCase() !== prefix) return false;
  const path = url.pathname.slice(prefix.length).replace(/(?<=.)\/$/, "");
  return routePaths.has(path) || routePatterns.some((pattern) => pattern.test(path));
}

/** True when the request comes from the page itself, not from a frame inside it. */
function isTrustedSenderFrame({ sender, senderFrame }: IpcRequestEvent): boolean {
  return senderFrame !== null && senderFrame === sender.mainFrame;
}

/** Throws unless the packaged page of a product window sent the request. */
export function assertTrustedSender(event: IpcRequestEvent): void {
  if (!policy)
    throw new VelkrinStudioError(
      "Renderer trust policy is not configured. Call configureTrustedRenderer() before handling IPC.",
      ErrorKind.Internal,
    );
  if (!isTrustedSenderFrame(event) || !isTrustedRendererUrl(event.senderFrame?.url ?? ""))
    throw new VelkrinStudioError(
      "IPC requests must originate from the trusted Morvint Studio renderer.",
      ErrorKind.Validation,
    );
}

function isLocalFile(url: URL): boolean {
  return url.protocol === "file:" && url.host === "";
}
