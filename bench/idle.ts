import { appendFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { getAppPort } from "#host/runner/servers/ports.ts";
import { smallServer } from "#host/runner/test-support/small-server.ts";
import { Studio } from "../e2e/studio.ts";
import type { Figure } from "./measure.ts";
import { descendantsOf, processorTime } from "./soak-gauges.ts";

/**
 * Until the placeholder at home has typed its examples, and the window has noted that its copies of
 * the host's answers are a minute old.
 */
const settleMs = 65_000;
const idleMs = 30_000;

/** What the application costs somebody who leaves it open and does other things. */
export async function benchmarkIdle(): Promise<Figure[]> {
  const studio = await Studio.start();
  try {
    const pid = studio.host.pid ?? 0;
    const page = await studio.window();
    const atHome = await measureIdle(pid, "at home");
    const appId = await addSmallApp(studio, "Shop");
    const chatId = await studio.request(chatContracts.createChat, { appId });
    await studio.open(`/chat?id=${chatId}&appId=${appId}`);
    await page.frameLocator("iframe[title^=Preview]").getByText("Shop").waitFor();
    return [...atHome, ...(await measureIdle(pid, "beside a running app"))];
  } finally {
    await studio.stop();
  }
}

/** Runs in a small server of its own, which costs nothing while nobody asks. */
export async function addSmallApp(studio: Studio, name: string): Promise<number> {
  const { app } = await studio.request(appContracts.createApp, { name });
  writeFileSync(join(app.resolvedPath, "server.cjs"), smallServer(name));
  appendFileSync(join(app.resolvedPath, ".git", "info", "exclude"), "server.*\n");
  await studio.request(appContracts.updateAppCommands, {
    appId: app.id,
    installCommand: "true",
    startCommand: `node server.cjs ${getAppPort(app.id, studio.env)}`,
    previewUrl: null,
  });
  return app.id;
}

/** What the whole application uses while nobody does. */
export async function measureIdle(hostPid: number, where: string): Promise<Figure[]> {
  // The collections of the last measurement are not idle time.
  await wait(settleMs);
  const pids = [hostPid, ...descendantsOf(hostPid)];
  const before = pids.map(processorTime);
  await wait(idleMs);
  const shares = pids.map(
    (pid, index) => (100 * Math.max(0, processorTime(pid) - (before[index] ?? 0))) / idleMs,
  );
  const total = shares.reduce((sum, share) => sum + share);
  return [
    { what: `idle ${where}: all processes, of a core`, ours: total, unit: "%", aim: 1 },
    { what: "of that, the host and its git commands", ours: shares[0] ?? 0, unit: "%" },
  ];
}
