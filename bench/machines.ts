/*
 * Starts a counter machine with real windows and measures two things in turn: how long one
 * window's change takes to come back and to reach a second window, and how memory and delivery
 * time grow with 1,000 actors in ten windows. Each is set beside plain messages that carry no
 * machine work, except memory, which has no counterpart. Both parts share the same windows, so
 * their order counts: the second adds to the two that the first has used, and its actors start
 * after the one already watched.
 */
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { CounterWindows } from "../e2e/counter-windows.ts";
import { createCounterMachine } from "../host/machines/test-support/test-machine.ts";
import { type Figure, median, quantile } from "./measure.ts";

const intents = 2_000;
const actors = 1_000;
const windowCount = 10;

/** What two windows wait for when one of them changes something, and how that grows. */
export async function benchmarkMachines(): Promise<Figure[]> {
  const machine = createCounterMachine();
  // The limit fits the two parts exactly: each of the first two windows watches actor 1 and later
  // actors 2 to 1,001, which makes 1,001 subscriptions.
  const windows = await CounterWindows.start(
    join(import.meta.dirname, "machines-page.ts"),
    [machine],
    { subscriptionsPerWindow: actors + 1 },
  );
  // Gives the argument straight back, so a request to it costs the trip alone.
  windows.shell.shell.ipc.handle("echo", (_event, value) => value);
  try {
    await windows.openWindows(2);
    return [...(await measureIntents(windows)), ...(await measureManyActors(windows, machine))];
  } finally {
    await windows.stop();
  }
}

/** How long an intent takes to its receipt, and until the other window shows it. */
function measureIntents(windows: CounterWindows): Promise<Figure[]> {
  return windows.withPages(async ([first, second]) => {
    // Both windows have to watch actor 1 before the first intent, or the second would miss
    // arrivals that are counted later.
    for (const page of [first!, second!])
      await page.evaluate(() => machines.watch({ first: 1, last: 1 }));
    const { sent, received, bare } = await first!.evaluate(
      (count) => machines.measureIntents(count),
      intents,
    );
    const arrived = await second!.evaluate((count) => machines.takeArrivals(count), intents);
    // Pairs times by position, so the nth arrival must belong to the nth intent. Sent at 100 and
    // 105 and arrived at 103 and 109 gives 3 and 4 ms.
    const since = (times: number[]) => times.map((time, index) => time - (sent[index] ?? 0));
    // With 2,000 times, the 99th percentile is the sorted value at index 1,980, so 19 slower ones
    // lie above it.
    return [
      { what: "intent to receipt", times: since(received) },
      { what: "intent to the other window", times: since(arrived) },
    ].flatMap(({ what, times }) => [
      { what: `${what} | bare request`, ours: median(times), bare: median(bare), unit: "ms" },
      {
        what: `${what}, 99th percentile | bare request`,
        ours: quantile(times, 0.99),
        bare: quantile(bare, 0.99),
        unit: "ms",
      },
    ]);
  });
}

async function measureManyActors(
  windows: CounterWindows,
  machine: ReturnType<typeof createCounterMachine>,
): Promise<Figure[]> {
  // Two windows are open already, so eight more make ten.
  await windows.openWindows(windowCount - 2);
  const ids = { first: 2, last: actors + 1 };
  // Taken once the windows are open, so that the difference holds the subscriptions and not the
  // windows themselves.
  const before = usedMemory();
  return windows.withPages(async (pages) => {
    await Promise.all(pages.map((page) => page.evaluate((range) => machines.watch(range), ids)));
    const memory = usedMemory() - before;

    /** From the first change to the last window's last message. */
    const timeToAll = async (change: () => void): Promise<number> => {
      // Counted from the epoch, since the arrivals come from other processes, whose
      // performance.now() starts at another moment.
      const started = performance.timeOrigin + performance.now();
      change();
      const arrivals = await Promise.all(
        pages.map((page) => page.evaluate((count) => machines.takeArrivals(count), actors)),
      );
      return Math.max(...arrivals.flat()) - started;
    };
    const openWindows = windows.shell.shell.windows();
    const snapshot = await windows.remote.subscribe(openWindows[0]!.page, {
      protocolVersion: machine.remote.protocolVersion,
      machineId: machine.id,
      encodedKey: { id: ids.first },
    });
    const ours: number[] = [];
    const bare: number[] = [];
    for (let run = 0; run < 5; run++) {
      ours.push(
        await timeToAll(() => {
          for (let id = ids.first; id <= ids.last; id++)
            void windows.actors.dispatch(machine, { id }, { type: "ADD", by: 1 });
        }),
      );
      bare.push(
        await timeToAll(() => {
          // Sends 1,000 messages to each of ten windows, as many as one revision of each actor
          // brings them, so that both sides wait for the same count.
          for (let message = 0; message < actors; message++)
            for (const { page } of openWindows) page.send("event", snapshot);
        }),
      );
    }
    const what = `${actors} actors in ${windowCount} windows`;
    return [
      { what: `${what}: memory of the host`, ours: memory / 1024 ** 2, unit: "MB" },
      {
        what: `${what}: one revision each | bare messages`,
        ours: median(ours),
        bare: median(bare),
        unit: "ms",
      },
    ];
  });
}

/**
 * The flag must be set before the new context is made, since a context gets its gc function at
 * creation. Collecting first leaves out garbage that merely waits to be freed.
 */
function usedMemory(): number {
  setFlagsFromString("--expose-gc");
  (runInNewContext("gc") as () => void)();
  return process.memoryUsage().heapUsed;
}
