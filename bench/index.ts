// npm run bench [name ...]: prints figures side by side; it judges nothing.
import { build } from "../scripts/build.ts";
import { benchmarkAgent } from "./agent.ts";
import { benchmarkApplier } from "./applier.ts";
import { benchmarkApps } from "./apps.ts";
import { benchmarkBridge } from "./bridge.ts";
import { benchmarkBrowser } from "./browser.ts";
import { benchmarkCodeView } from "./code-view.ts";
import { benchmarkCloud } from "./cloud.ts";
import { benchmarkComposer } from "./composer.ts";
import { benchmarkDatabase } from "./database.ts";
import { stopBenchHost } from "./host.ts";
import { benchmarkLibrary } from "./library.ts";
import { benchmarkMachines } from "./machines.ts";
import { benchmarkMcp } from "./mcp.ts";
import { printFigures } from "./measure.ts";
import { benchmarkPlanner } from "./planner.ts";
import { benchmarkRelay } from "./relay.ts";
import { benchmarkOffice } from "./office.ts";
import { benchmarkRunner } from "./runner.ts";
import { benchmarkSpreadsheet } from "./spreadsheet.ts";
import { benchmarkStart } from "./start.ts";
import { benchmarkTests } from "./tests.ts";
import { benchmarkTurns } from "./turns.ts";
import { benchmarkTranscript } from "./transcript.ts";
import { benchmarkVersions } from "./versions.ts";
import { benchmarkWindow } from "./window.ts";

const benchmarks = {
  start: benchmarkStart,
  window: benchmarkWindow,
  composer: benchmarkComposer,
  transcript: benchmarkTranscript,
  "code-view": benchmarkCodeView,
  library: benchmarkLibrary,
  planner: benchmarkPlanner,
  spreadsheet: benchmarkSpreadsheet,
  browser: benchmarkBrowser,
  bridge: benchmarkBridge,
  machines: benchmarkMachines,
  database: benchmarkDatabase,
  apps: benchmarkApps,
  runner: benchmarkRunner,
  applier: benchmarkApplier,
  // Last: these start a whole host in this process.
  turns: benchmarkTurns,
  agent: benchmarkAgent,
  mcp: benchmarkMcp,
  office: benchmarkOffice,
  tests: benchmarkTests,
  versions: benchmarkVersions,
  cloud: benchmarkCloud,
  relay: benchmarkRelay,
};

await build();
const wanted = process.argv.slice(2);
for (const [name, run] of Object.entries(benchmarks))
  if (wanted.length === 0 || wanted.includes(name)) printFigures(await run());
await stopBenchHost();
process.exit(0);
