/*
 * Answers requests for the status and the share link of an app that runs in a cloud sandbox. Both
 * look the run up by app id and ask the cloud client; the status request also keeps the preview
 * proxy in step with the address it learns. Client failures go through one helper that logs them
 * and rethrows them in readable form.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { fetchCloudSandboxStatus, requestCloudSandboxShareLink } from "../cloud/client.ts";
import { describeCloudSandboxError } from "../cloud/errors.ts";
import { ensurePreviewProxy } from "../servers/preview-proxy.ts";
import { isCurrentRun, runningApps } from "../servers/running-apps.ts";

const log = createLogger("app_handlers");

export function registerCloudSandboxHandlers(): void {
  registerContractHandler(appContracts.getCloudSandboxStatus, async (_event, { appId }) => {
    const run = runningApps.get(appId);
    if (run?.mode !== "cloud") return null;
    // Kept from before the request, so the check after it notices a run whose output was replaced
    // in the meantime.
    const { output } = run;
    const status = await fetchCloudSandboxStatus(run.sandboxId).catch(
      explain(`Failed to fetch cloud sandbox status for app ${appId}:`),
    );
    // After a restart, this status would bring back the address from before it.
    if (!isCurrentRun(run) || run.output !== output) return null;
    const { previewUrl, previewAuthToken } = status;
    // The proxy is set up again only if the address or the token has changed, or if there is none
    // yet.
    if (run.proxy?.originalUrl !== previewUrl || run.proxy.authToken !== previewAuthToken)
      await ensurePreviewProxy(run, previewUrl, previewAuthToken);
    return { ...status, localSyncErrorMessage: run.syncErrorMessage };
  });

  registerContractHandler(appContracts.createCloudSandboxShareLink, (_event, input) => {
    const { appId, ...options } = input;
    const run = runningApps.get(appId);
    // The status request answers null here, but a link cannot be made without a sandbox, so this
    // one throws.
    if (run?.mode !== "cloud")
      throw new VelkrinStudioError(`App ${appId} is not running in cloud mode`, ErrorKind.External);
    return requestCloudSandboxShareLink(run.sandboxId, options).catch(
      explain(`Failed to create cloud sandbox share link for app ${appId}:`),
    );
  });
}

/**
 * Takes the log text first and returns the rejection handler. That handler throws in every case,
 * so the awaited value is a real status or link.
 */
const explain = (logText: string) => (cause: unknown) => {
  log.error(logText, cause);
  throw new VelkrinStudioError(describeCloudSandboxError(cause), ErrorKind.External, { cause });
};
