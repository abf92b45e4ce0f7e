import { setTimeout } from "node:timers/promises";
import { morvintContracts } from "#bridge/contracts/morvint.ts";
import { createTask, deleteTask } from "#host/automation/tasks/records.ts";
import { cloudAccount, MobileCloud } from "#testing/services/mobile-cloud.ts";
import { ServiceServer } from "#testing/services/server.ts";
import { benchHost } from "./host.ts";
import type { Figure } from "./measure.ts";

/** Long enough for one pass of the scheduler and two pings. */
const idleMs = 61_000;
/** After start-up the engine still compiles and collects garbage for a while. */
const settleMs = 30_000;

/** What a host costs while it only waits. The relay runs in this process and counts against it. */
export async function benchmarkRelay(): Promise<Figure[]> {
  const { window } = await benchHost();
  const server = await new ServiceServer(new MobileCloud()).start();
  const cloudUrl = server.env.MORVINT_CLOUD_URL;
  await window.request(morvintContracts.directLogin, { ...cloudAccount, cloudUrl });
  await window.request(morvintContracts.connectRelay, undefined);
  const tasks = Array.from({ length: 200 }, (_, n) =>
    createTask({ title: `Task ${n}`, prompt: "Tidy", scheduleMinutes: 60, lastRunAt: new Date() }),
  );

  await setTimeout(settleMs);
  const before = process.cpuUsage();
  await setTimeout(idleMs);
  const { user, system } = process.cpuUsage(before);

  for (const { id } of tasks) deleteTask(id);
  await window.request(morvintContracts.logout, undefined);
  await server.stop();
  const ours = (100 * (user + system)) / (idleMs * 1000);
  return [{ what: "idle host with 200 tasks and a relay connection", ours, unit: "% CPU", aim: 1 }];
}
