// Changes to `.env.local` that also reach the sandbox of an app that runs in the cloud.
import {
  changeEnvText,
  type EnvChange,
  type EnvChanges,
  envLocalName,
  revertEnvText,
  rewriteEnvLocal,
} from "#host/apps/env-file.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";

/** A missing file is created only if something is set. */
export function changeEnvLocal(appPath: string, changes: EnvChanges): Promise<void> {
  return rewriteAndSync(appPath, (text) => changeEnvText(text ?? "", changes) || (text && ""));
}

/** Takes a change of ours back, and leaves those of others. */
export function revertEnvLocal(appPath: string, change: EnvChange): Promise<void> {
  return rewriteAndSync(appPath, (text) => revertEnvText(text, change));
}

async function rewriteAndSync(
  appPath: string,
  change: (text: string | null) => string | null,
): Promise<void> {
  await rewriteEnvLocal(appPath, change);
  scheduleCloudSandboxSync({ appPath, changedPaths: [envLocalName] });
}
