/*
 * Plays several runs of the application over one temporary user data folder, with crash dumps
 * written by hand and a window that records what it is sent. A run is never ended cleanly here, so
 * a second `startRun` in a test finds the sentinel of the first and takes it for killed. Tests
 * with a single run start without a sentinel and show what dumps, or the older settings flag,
 * bring about by themselves.
 */
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import type { ShellWindow } from "#host/desktop/types.ts";
import { temporarySettings } from "../settings/test-support/test-store.ts";
import { readSettings, writeSettings } from "../settings/index.ts";
import { CrashDiagnostics } from "./crash-diagnostics.ts";
import { hasCrashSentinel, setCrashSentinelActiveChat } from "./session-files.ts";
import { writeDump } from "./test-support/test-dump.ts";

const settings = temporarySettings();
let crashDumps: string;
beforeEach(() => {
  crashDumps = join(settings.userData, "dumps");
  mkdirSync(join(crashDumps, "pending"), { recursive: true });
});

/** One run of the application, whose only window tells what it was sent. */
function startRun() {
  const page = new TestWindow();
  // The cast is needed because only the two members that `CrashDiagnostics` uses are there.
  const window = { page, isDestroyed: () => page.isDestroyed() } as unknown as ShellWindow;
  const diagnostics = new CrashDiagnostics({ crashDumps, mainWindow: () => window });
  diagnostics.startRun();
  const telemetry = () =>
    page.received("telemetry:event") as { eventName: string; properties: object }[];
  return { diagnostics, window, page, telemetry };
}

/**
 * `modified` is in seconds, as `utimesSync` takes it. The name also goes into the "prod"
 * annotation, by which a test can tell from the telemetry which dump was chosen.
 */
function leaveDump(name: string, modified: number, ptype?: string): void {
  const path = join(crashDumps, "pending", `${name}.dmp`);
  const annotations: [string, string][] = ptype ? [["ptype", ptype]] : [];
  writeFileSync(path, writeDump({ code: 11, annotations: [...annotations, ["prod", name]] }));
  writeFileSync(path.replace(".dmp", ".meta"), "");
  utimesSync(path, modified, modified);
}

/**
 * The heap stands at 96 of 100 MB, which is what gives the "heap_near_limit" signal below.
 */
const lastKnownPerformance = { timestamp: 5, memoryUsageMB: 300, heapUsedMB: 96, heapLimitMB: 100 };

test("a killed run is announced once, with what it was doing", async () => {
  startRun();
  // Chat and performance are noted after the first run began and before the second, which reads
  // them in its `startRun`.
  setCrashSentinelActiveChat(7);
  writeSettings({ lastKnownPerformance });
  const { diagnostics, window, page, telemetry } = startRun();
  // Both calls wait for the same collection of dumps. The first to go on sends and resets
  // everything, so the other finds nothing to tell.
  await Promise.all([
    diagnostics.deliverCrashNotice(window),
    diagnostics.deliverCrashNotice(window),
  ]);
  // The page is not sent the heap figures, though the settings hold them: parsing the payload
  // drops them. The telemetry still draws on them.
  expect(page.received("force-close-detected")).toEqual([
    { performanceData: { timestamp: 5, memoryUsageMB: 300 }, activeChatId: 7 },
  ]);
  expect(telemetry()).toEqual([
    {
      eventName: "app:crash_detected",
      properties: expect.objectContaining({
        crash_cause: "unknown",
        last_known_memory_mb: 300,
        oom_verdict: "suspected_oom",
        oom_signals: "heap_near_limit",
      }),
    },
  ]);
  // This sentinel belongs to the second run, which is still going on.
  expect(hasCrashSentinel()).toBe(true);
});

test("the flag of earlier versions counts too, and is cleared", async () => {
  writeSettings({ isRunning: true });
  const { diagnostics, window, page } = startRun();
  await diagnostics.deliverCrashNotice(window);
  // Neither a chat nor a performance was noted, so the payload is empty.
  expect(page.received("force-close-detected")).toEqual([{}]);
  expect(readSettings().isRunning).toBe(false);
});

test("a crash of the browser is explained by its newest dump, and is no forced close", async () => {
  leaveDump("oldest", 1_000, "browser");
  leaveDump("newer", 2_000, "browser");
  // The newest dump of all is that of a page and must be passed over; of the two left, "newer" has
  // to win over "oldest".
  leaveDump("newest", 3_000, "renderer");
  const { diagnostics, window, page, telemetry } = startRun();
  await diagnostics.deliverCrashNotice(window);
  expect(page.received("force-close-detected")).toEqual([]);
  expect(telemetry()[0]?.properties).toMatchObject({
    crash_cause: "native",
    crash_attribution: "ptype",
    crash_reason: "SIGSEGV",
    crash_annotation_prod: "newer",
  });
});

test("dumps of pages alone are no crash of the application", async () => {
  leaveDump("page", 1_000, "renderer");
  const { diagnostics, window, page } = startRun();
  await diagnostics.deliverCrashNotice(window);
  expect(page.received("force-close-detected")).toEqual([]);
});

test("keeps the newest five dumps, with what belongs to them", async () => {
  const older = join(settings.userData, "velkrin-studio-crash-reports");
  mkdirSync(older);
  writeFileSync(join(older, "from-before.txt"), "");
  // Day 1 is 86,400 seconds after the start of 1970, thus January 2nd. That is why the names
  // expected below have `day + 1`, and why dumps 3 to 7 carry the dates 4 to 8.
  for (let day = 1; day <= 7; day++) leaveDump(`dump-no${day}-of-seven`, day * 86_400);
  await startRun().diagnostics.collectNativeCrashDumps();
  expect(readdirSync(join(crashDumps, "pending"))).toEqual([]);
  // The dump's own name is cut to its first eight characters: "dump-no3-of-seven" becomes
  // "dump-no3".
  const kept = [3, 4, 5, 6, 7].flatMap((day) =>
    ["dmp", "meta"].map(
      (ending) => `crash-1970-01-0${day + 1}T00-00-00-000Z-dump-no${day}.${ending}`,
    ),
  );
  // The file from the older folder has moved here too and takes none of the five places.
  expect(readdirSync(join(settings.userData, "crash-reports")).toSorted()).toEqual([
    ...kept,
    "from-before.txt",
  ]);
});

test("the crash of a page is reported by the next one that loads", () => {
  const { diagnostics, window, telemetry } = startRun();
  writeSettings({ lastKnownPerformance });
  diagnostics.recordPageCrash({ reason: "oom", exitCode: 5 });
  diagnostics.reportPageCrash(window);
  // The first report cleared the record, so this one sends nothing.
  diagnostics.reportPageCrash(window);
  expect(telemetry()).toEqual([
    {
      eventName: "renderer:crash_detected",
      properties: expect.objectContaining({
        reason: "oom",
        exit_code: 5,
        crash_count: 1,
        has_performance_data: true,
        last_known_heap_used_mb: 96,
      }),
    },
  ]);
});
