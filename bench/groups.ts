/*
 * Maps the names accepted on the command line to the benchmarks behind them. The runner in
 * index.ts reads the names to check its arguments and to start a process for each group. Without
 * arguments it runs them in the order written here, leaving out those in longGroups. That set
 * holds plain strings which the compiler does not check against the keys, so a renamed group must
 * be renamed there too, or it joins the default run with the shorter time limit.
 */
import type { Figure } from "./measure.ts";

/** Each is imported only by the process that runs it, so one that fails to load concerns no other. */
export const groups: Record<string, () => Promise<Figure[]>> = {
  start: async () => (await import("./start.ts")).benchmarkStart(),
  window: async () => (await import("./window.ts")).benchmarkWindow(),
  // Waits 65 s and then measures for 30 s, in two situations, so it takes at least 190 s of its
  // limit of 900 s.
  idle: async () => (await import("./idle.ts")).benchmarkIdle(),
  composer: async () => (await import("./composer.ts")).benchmarkComposer(),
  transcript: async () => (await import("./transcript.ts")).benchmarkTranscript(),
  "code-view": async () => (await import("./code-view.ts")).benchmarkCodeView(),
  library: async () => (await import("./library.ts")).benchmarkLibrary(),
  planner: async () => (await import("./planner.ts")).benchmarkPlanner(),
  spreadsheet: async () => (await import("./spreadsheet.ts")).benchmarkSpreadsheet(),
  browser: async () => (await import("./browser.ts")).benchmarkBrowser(),
  bridge: async () => (await import("./bridge.ts")).benchmarkBridge(),
  machines: async () => (await import("./machines.ts")).benchmarkMachines(),
  database: async () => (await import("./database.ts")).benchmarkDatabase(),
  apps: async () => (await import("./apps.ts")).benchmarkApps(),
  runner: async () => (await import("./runner.ts")).benchmarkRunner(),
  applier: async () => (await import("./applier.ts")).benchmarkApplier(),
  turns: async () => (await import("./turns.ts")).benchmarkTurns(),
  agent: async () => (await import("./agent.ts")).benchmarkAgent(),
  mcp: async () => (await import("./mcp.ts")).benchmarkMcp(),
  office: async () => (await import("./office.ts")).benchmarkOffice(),
  tests: async () => (await import("./tests.ts")).benchmarkTests(),
  versions: async () => (await import("./versions.ts")).benchmarkVersions(),
  cloud: async () => (await import("./cloud.ts")).benchmarkCloud(),
  relay: async () => (await import("./relay.ts")).benchmarkRelay(),
  pairs: async () => (await import("./pairs.ts")).benchmarkPairs(),
  schemas: async () => (await import("./schemas.ts")).benchmarkSchemas(),
  // Fails as a group when soffice cannot be started, which is why it is among those run only by
  // name.
  formulas: async () => (await import("./formulas/compare.ts")).compareFormulas(),
  soak: async () => (await import("./soak.ts")).benchmarkSoak(),
};

/** Groups that take many minutes or need LibreOffice, so that they run only when they are named. */
export const longGroups: ReadonlySet<string> = new Set(["soak", "pairs", "schemas", "formulas"]);
