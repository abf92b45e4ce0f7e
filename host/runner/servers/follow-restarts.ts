import { setTimeout as wait } from "node:timers/promises";
import { isRunning } from "#host/base/processes.ts";
import { isInUse } from "./free-port.ts";
import { listListeners } from "./listeners.ts";
import { announcePreviewProxy } from "./preview-proxy.ts";
import { isCurrentRun, type LocalRun } from "./running-apps.ts";

const pollMs = 500;
/** For a port whose processes can't be seen: they are those of another user, or of another machine. */
const laterPollMs = 5_000;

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
    if (found.length === 0) {
      await wait(laterPollMs, undefined, { ref: false });
      continue;
    }
    if (servers.length > 0) announcePreviewProxy(run);
    servers = found.map(({ pid }) => pid);
  }
}
