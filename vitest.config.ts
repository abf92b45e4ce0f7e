import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { findBrowser } from "./host/desktop/browser-path.ts";

const executablePath = findBrowser()?.path;

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "host",
          include: ["{host,bridge,worker,testing,scripts,scaffold-packages}/**/*.test.ts"],
          environment: "node",
        },
      },
      {
        test: {
          name: "application",
          include: ["e2e/**/*.test.ts"],
          environment: "node",
          // Each file runs an application of its own.
          maxWorkers: 3,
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
        optimizeDeps: { entries: ["ui/**/*.{ts,tsx}"] },
        test: {
          name: "ui",
          include: ["ui/**/*.test.{ts,tsx}"],
          testTimeout: 60_000,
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
