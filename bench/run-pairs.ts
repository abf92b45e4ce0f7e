// The host of the "pairs" benchmark: runs pairs of operations until one of them kills it.
import { readdirSync, utimesSync, writeSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { createTestHost } from "#testing/host.ts";
import {
  addShop,
  deleteShops,
  findFaults,
  goOn,
  openShop,
  type Shop,
  type ShopRecord,
} from "./shop.ts";
import { forChatProjects, operations, single } from "./shop-operations.ts";

export interface PairsOrder {
  home: string;
  /** Null stands for all. */
  chosen: string[] | null;
  endsAt: number;
  /** The run in which the last host was killed. */
  killed: PairsRun | null;
}

export interface PairsRun {
  pair: [string, string];
  delay: number;
  shop: ShopRecord;
  /** The texts that were reported as written. */
  written: string[];
}

export type PairsReport =
  | { type: "run"; run: PairsRun }
  | { type: "written"; text: string }
  | { type: "refused"; reason: string }
  | { type: "end"; faults: string[] };

const maxDelayMs = 300;
/** Long enough for a pair that is only slow, as beside much other work. */
const patienceMs = 600_000;

const order = JSON.parse(process.argv[2]!) as PairsOrder;
// At once: after a kill, nothing else is left of this process.
const report = (message: PairsReport) => writeSync(1, `\n${JSON.stringify(message)}\n`);
const names = order.chosen ?? Object.keys(operations);
const inChats = names.filter((name) => forChatProjects.has(name));

const host = createTestHost(order.home);
await host.start();
if (order.killed) {
  if (order.killed.pair.includes("power cut")) ageLocks();
  // Git may still be at work.
  else await wait(1000);
  await check(order.killed, true);
}
while (Date.now() < order.endsAt) {
  const shop = await addShop(host);
  const suitable = shop.kind === "chat project" && inChats.length > 0 ? inChats : names;
  const pick = () => suitable[Math.floor(Math.random() * suitable.length)]!;
  const delay = Math.round(Math.random() * maxDelayMs);
  const run: PairsRun = { pair: [pick(), pick()], delay, shop, written: [] };
  report({ type: "run", run });
  // Each has a turn of its own.
  const opened = [await openShop(host, shop), await openShop(host, shop)] as const;
  const unfinished = new Set(run.pair.keys());
  const performing = opened.map(async (opening, index) => {
    await perform(opening, run, index);
    unfinished.delete(index);
  });
  await Promise.race([Promise.all(performing), wait(patienceMs)]);
  if (unfinished.size === 0) await check(run, false);
  else {
    const faults = Array.from(unfinished, (index) => `"${run.pair[index]}" does not end`);
    report({ type: "end", faults });
    // As any other killed host, so that the next one goes on.
    process.kill(process.pid, "SIGKILL");
  }
}
await host.stop();
process.exit(0);

async function perform(shop: Shop, { pair, delay, written }: PairsRun, index: number) {
  await wait(index * delay);
  const name = pair[index]!;
  try {
    await operations[name]!(shop, `token-${index}`, (text) => {
      written.push(text);
      report({ type: "written", text });
    });
  } catch (error) {
    const [reason = ""] = errorMessage(error).split("\n");
    const text = reason.replaceAll(/token-[\w-]+|app-\d+|[0-9a-f]{40}/g, "X");
    report({ type: "refused", reason: `${name}: ${text}` });
  }
}

/** After a power cut the machine starts again, and locks are older than that. */
function ageLocks(): void {
  for (const file of readdirSync(getAppsFolder(), { recursive: true, encoding: "utf8" }))
    if (/\.git[\\/].*\.lock$/.test(file)) utimesSync(join(getAppsFolder(), file), 0, 0);
}

async function check({ pair, shop, written }: PairsRun, wasKilled: boolean): Promise<void> {
  const options = {
    hasDiscarded: pair.includes("discard"),
    hasDeleted: pair.includes("delete"),
    hasCommanded: pair.includes("command anywhere"),
  };
  const isReplaced = options.hasDiscarded || (pair[0] === pair[1] && single.has(pair[0]));
  const find = () => findFaults(shop, isReplaced ? [] : written, options);
  const faults = await find();
  faults.push(...(await goOn(host, shop)), ...(await find()));
  // What a killed host was removing, the next one removes after its start.
  if (wasKilled) await wait(500);
  faults.push(...(await deleteShops(host)));
  report({ type: "end", faults: [...new Set(faults)] });
}
