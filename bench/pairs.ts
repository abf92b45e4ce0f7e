/*
 * Runs a host process again and again until the time is up, and keeps the account of what it
 * reports on its standard output. The state that outlives a host is the open run: a "run" message
 * sets it, an "end" message clears it, and if a kill comes between, the next host gets it with the
 * same home folder and checks what is left. A host that ends in another way leads to a fresh home.
 * Faults are collected to the end and then fail the benchmark.
 */
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { once } from "node:events";
import { killProcessTree, startProcess } from "#host/base/processes.ts";
import type { Figure } from "./measure.ts";
import type { PairsOrder, PairsReport, PairsRun } from "./run-pairs.ts";

/** PAIRS_MINUTES=60 for a long run; PAIRS="save,commit" for those operations alone. */
const minutes = Number(process.env.PAIRS_MINUTES ?? 10);
const chosen = process.env.PAIRS?.split(",") ?? null;

/**
 * Two operations on one app at the same time, some of which kill the host: nothing is lost, nobody
 * reports a false success, and afterwards the user can go on.
 */
export async function benchmarkPairs(): Promise<Figure[]> {
  const endsAt = Date.now() + minutes * 60_000;
  const refusals = new Map<string, number>();
  const faults: string[] = [];
  let runs = 0;
  let run: PairsRun | null = null;
  // The real path, since the temporary folder can lie behind a symbolic link, as on macOS.
  const newHome = () => realpathSync(mkdtempSync(join(tmpdir(), "morvint-pairs-")));
  let home = newHome();

  const receive = (message: PairsReport) => {
    if (message.type === "run") {
      if (++runs % 100 === 0) console.log(`${runs} runs ...`);
      run = message.run;
    } else if (message.type === "written") run?.written.push(message.text);
    else if (message.type === "refused")
      refusals.set(message.reason, (refusals.get(message.reason) ?? 0) + 1);
    else {
      // The faults come before the run is cleared, because addFault reads the pair, the delay and
      // the shop from it.
      for (const fault of message.faults) addFault(fault);
      run = null;
    }
  };
  const addFault = (fault: string) => {
    const { pair, delay, shop } = run!;
    const how = `after ${delay} ms, ${shop.kind}`;
    faults.push(`${pair.join(" + ")} ${how}: ${fault}`);
    console.log(faults.at(-1));
  };

  // An open run keeps the loop going past the end: if the last host is killed a second before it,
  // one more starts to check that run.
  while (run || Date.now() < endsAt) {
    const child = await runHost({ home, chosen, endsAt, killed: run }, receive);
    // Keeps both the run and the home, which the next host needs for its check.
    if (child.signalCode === "SIGKILL") continue;
    // Without a kill, an open run means that the host broke down during it. Without an open run, a
    // bad exit code means that it failed outside any pair, and going on would repeat that until
    // the time is up.
    if (run) addFault("The host has ended");
    else if (child.exitCode !== 0) throw new Error("The host does not start");
    run = null;
    rmSync(home, { recursive: true, force: true });
    home = newHome();
  }
  rmSync(home, { recursive: true, force: true });

  console.log("\nRefused:");
  for (const [refusal, count] of refusals) console.log(`${count}x ${refusal.slice(0, 300)}`);
  if (faults.length > 0) throw new Error(`${faults.length} faults in ${runs} runs`);
  return [{ what: "pairs of operations without a fault", ours: runs, unit: "runs" }];
}

async function runHost(order: PairsOrder, receive: (message: PairsReport) => void) {
  const args = [join(import.meta.dirname, "run-pairs.ts"), JSON.stringify(order)];
  const child = startProcess(process.execPath, args, {
    env: process.env,
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Other output of the host shares this stream, so lines that don't start like a report are
  // passed over.
  const lines = createInterface(child.stdout!).on("line", (line) => {
    if (line.startsWith('{"type":')) receive(JSON.parse(line) as PairsReport);
  });
  try {
    // The exit can come before the last lines have been read, and a report among them decides
    // whether a run is still open.
    await Promise.all([once(lines, "close"), once(child, "exit")]);
    return child;
  } finally {
    await killProcessTree(child, "SIGKILL");
  }
}
