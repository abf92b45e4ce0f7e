import { playwright } from "@vitest/browser-playwright";
import { defaultExclude, defineConfig } from "vitest/config";
import { findBrowser } from "./host/desktop/browser-path.ts";

const executablePath = findBrowser()?.path;

/** Tests that start a browser or kill a process: too many of them at once starve each other. */
const heavyTests = ["{host,worker}/**/{kill,*.kill,*.browser}.test.ts"];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "host",
          include: ["{host,bridge,worker,testing,scripts,scaffold-packages}/**/*.test.ts"],
          exclude: [...defaultExclude, ...heavyTests],
          environment: "node",
          testTimeout: 30_000,
          hookTimeout: 30_000,
          expect: { poll: { timeout: 10_000 } },
        },
      },
      {
        test: {
          name: "application",
          globalSetup: "testing/scaffold.ts",
          include: ["e2e/**/*.test.ts", ...heavyTests],
          environment: "node",
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 15_000 } },
        },
      },
      {
        extends: "./vite.config.ts",
        root: ".",
        // Found before the tests run: a dependency found later reloads the page in their middle.
        // Forced, because the cache does not notice when sources begin to import another package.
        optimizeDeps: { entries: ["ui/**/*.{ts,tsx}"], force: true },
        test: {
          name: "ui",
          include: ["ui/**/*.test.{ts,tsx}"],
          testTimeout: 60_000,
          expect: { poll: { timeout: 10_000 } },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath } }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
    ],
  },
});
