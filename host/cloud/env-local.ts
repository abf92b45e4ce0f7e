// Changes to `.env.local` that also reach the sandbox of an app that runs in the cloud.
import {
  changeEnvText,
  type EnvChanges,
  envLocalName,
  rewriteEnvLocal,
} from "#host/apps/env-file.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";

/** A missing file is created only if something is set. */
export function changeEnvLocal(appPath: string, changes: EnvChanges): Promise<void> {
  return rewriteAndSync(appPath, (text) => changeEnvText(text ?? "", changes) || (text && ""));
}

/** Puts back what `readEnvLocalIfExists` returned; null deletes the file. */
export function restoreEnvLocalSnapshot(request: {
  appPath: string;
  snapshot: string | null;
}): Promise<void> {
  return rewriteAndSync(request.appPath, () => request.snapshot);
}

async function rewriteAndSync(
  appPath: string,
  change: (text: string | null) => string | null,
): Promise<void> {
  await rewriteEnvLocal(appPath, change);
  scheduleCloudSandboxSync({ appPath, changedPaths: [envLocalName] });
}
