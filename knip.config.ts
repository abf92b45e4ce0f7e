import type { KnipConfig } from "knip";
import { workerEntries } from "./host/core/worker-files.ts";

export default {
  // What is started or bundled by its path, and so is imported by nothing.
  entry: [
    "host/main/index.ts",
    "ui/app/{main,gallery/main}.tsx",
    "bridge/bridge-script/{isolated-world,main-world,move-app-data,view-actions,view-page,view-window}.ts",
    ...Object.values(workerEntries),
    "assets/admit-preview.cjs",
    "assets/report-taken-port.cjs",
    "worker/page-scripts/*/index.ts",
    "worker/page-scripts/network/{register,service-worker}.ts",
    "{bench,e2e}/{bridge,machines}-page.ts",
    "bench/run-{group,pairs}.ts",
    "scripts/{launch,develop,run-checks}.ts",
    "migrations/drizzle.config.ts",
    "testing/failed-tests.ts",
    "**/*.test.{ts,tsx}",
  ],
  ignore: ["scaffold/**", "scaffold-packages/**"],
  // Found by their path at run time.
  ignoreDependencies: ["dictionary-en", "nspell", "pptx2json", "stacktrace-js"],
  ignoreBinaries: [
    "as",
    "dbus-run-session",
    "ld",
    "mount",
    "openbox",
    "openssl",
    "soffice",
    "umount",
    "Xvfb",
  ],
} satisfies KnipConfig;
