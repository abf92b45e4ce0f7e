import { setTimeout as wait } from "node:timers/promises";
import type { AppRecord } from "#host/core/database/index.ts";
import { appRunController } from "#host/runner/app-run/controller.ts";
import { freeAppPort } from "#host/runner/servers/free-port.ts";
import { getAppPort } from "#host/runner/servers/ports.ts";
import { type RunningApp, runningApps } from "#host/runner/servers/running-apps.ts";
import { appStartOf, startAppProcess } from "#host/runner/servers/start.ts";
import { stopRunningApp } from "#host/runner/servers/stop.ts";

const startLimitMs = 120_000;
const pollMs = 100;
const probeLimitMs = 3_000;

/** For a caller that holds the app's runtime; an ordinary restart would wait for it. */
export function restartAppForTests(app: AppRecord): Promise<RunningApp | undefined> {
  return appRunController.executeAlreadyLockedExternalRestart(app.id, async (output) => {
    await stopRunningApp(app.id, { recordingOwnedRestart: true });
    await freeAppPort(getAppPort(app.id));
    await startAppProcess(appStartOf(app, output));
    return runningApps.get(app.id);
  });
}

/** Only the `started` server counts: it is the one that is known to have read the new settings. */
export async function waitForTestServer(
  appId: number,
  signal: AbortSignal,
  started: RunningApp | undefined,
): Promise<void> {
  let reason: string | undefined = "the dev server never started";
  for (const deadline = Date.now() + startLimitMs; Date.now() < deadline;) {
    reason = await whyNotUp(runningApps.get(appId), started, signal);
    if (!reason) return;
    await wait(pollMs, undefined, { signal });
  }
  throw new Error(
    `The app didn't come back online with the isolated test database within ${startLimitMs / 1000}s (${reason}). Check the app's terminal output for startup errors.`,
  );
}

async function whyNotUp(
  run: RunningApp | undefined,
  started: RunningApp | undefined,
  signal: AbortSignal,
): Promise<string | undefined> {
  if (!run) return "the dev server process is no longer running";
  if (started && run !== started) return "the dev server restarted unexpectedly while starting up";
  if (!run.proxy?.url) return "the dev server started but never reported a URL to connect to";
  const { originalUrl } = run.proxy;
  try {
    const limit = AbortSignal.any([signal, AbortSignal.timeout(probeLimitMs)]);
    // Through the proxy, which knows a sandbox's token and takes a certificate of this machine.
    const response = await fetch(run.proxy.url, { signal: limit, redirect: "manual" });
    await response.body?.cancel();
    if (response.status !== 502) return undefined;
  } catch {
    // The server does not respond in time.
  }
  return `the dev server at ${originalUrl} isn't responding to requests`;
}
