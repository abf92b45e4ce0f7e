import { setTimeout as wait } from "node:timers/promises";
import { isRunning } from "#host/base/processes.ts";
import { isInUse } from "./free-port.ts";
import { listListeners } from "./listeners.ts";
import { announcePreviewProxy } from "./preview-proxy.ts";
import { isCurrentRun, type LocalRun } from "./running-apps.ts";

const pollMs = 500;

/**
 * Has the preview loaded anew whenever other processes answer on its port. Many programs that follow an
 * app's files start its server again after a change, and tell no page of it.
 */
export async function followRestarts(run: LocalRun): Promise<void> {
  let [followed, servers] = [run.proxy, [] as number[]];
  for (; isCurrentRun(run) && !run.isStopping; await wait(pollMs, undefined, { ref: false })) {
    const { proxy } = run;
    if (proxy !== followed) [followed, servers] = [proxy, []];
    if (!proxy?.url || (servers.length > 0 && servers.every(isRunning))) continue;
    const port = Number(new URL(proxy.originalUrl).port);
    if (!(await isInUse(port))) continue;
    const found = (await listListeners()).filter((listener) => listener.port === port);
    if (servers.length > 0) announcePreviewProxy(run);
    // That of another user, or of another machine.
    else if (found.length === 0) return;
    servers = found.map(({ pid }) => pid);
  }
}
