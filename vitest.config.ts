import { join } from "node:path";
import { playwright } from "@vitest/browser-playwright";
import type { Plugin } from "vite";
import { defaultExclude, defineConfig } from "vitest/config";
import { headlessBrowser, testBrowserFlags } from "./testing/browser-flags.ts";
import { buildQuickStarts, quickStarts } from "./testing/quick-starts.ts";
import { TestOrder } from "./testing/test-order.ts";
import { findThreadTests } from "./testing/thread-tests.ts";

// By these, a git hook that runs the tests names its own repository, which their `git init` would change,
// and a developer himself, where the tests name their own people.
const ofOthers = /^GIT_(DIR|WORK_TREE|INDEX_FILE|(AUTHOR|COMMITTER)_(NAME|EMAIL|DATE))$/;
for (const name of Object.keys(process.env).filter((one) => ofOthers.test(one)))
  delete process.env[name];

// For the processes of the tests, which find it gone from their environment.
buildQuickStarts();
Object.assign(process.env, quickStarts());

/** Every screen test file loads the packages anew, and source maps are three quarters of them. */
const withoutPackageSourceMaps: Plugin = {
  name: "without-package-source-maps",
  transform: {
    filter: { id: /\/\.vite\/.*\/deps\// },
    handler: (code) => ({ code, map: { mappings: "" } }),
  },
};

/** Tests that start a browser or kill a process: too many of them at once starve each other. */
const heavyTests = ["{host,worker}/**/{kill,*.kill,*.browser}.test.ts"];

/** Beside the workers of the screens. With 50%, cores stand idle while tests wait for something. */
const maxWorkers = "75%";

/**
 * Only a test that hangs may reach these. Beside other work one takes many times as long as alone, and
 * the folder of a database server takes minutes to be deleted.
 */
const limits = {
  testTimeout: 300_000,
  hookTimeout: 300_000,
  expect: { poll: { timeout: 100_000 } },
};

/** Tests that need a page. */
const screenTests = ["ui/**/*.test.tsx", "ui/**/*.browser.test.ts"];

const hostTests = "{host,worker,testing,scripts,scaffold-packages}/**/*.test.ts";
const notHost = [...defaultExclude, ...heavyTests];
const threadTests = findThreadTests(hostTests, notHost);

export default defineConfig({
  test: {
    sequence: { sequencer: TestOrder },
    projects: [
      {
        // Tests without a page or a process of their own: a thread costs a third of that.
        test: {
          name: "plain",
          pool: "threads",
          maxWorkers,
          setupFiles: "testing/patience.ts",
          include: ["{bridge,ui}/**/*.test.ts", ...threadTests],
          exclude: [...defaultExclude, ...screenTests],
          environment: "node",
          ...limits,
        },
      },
      {
        test: {
          name: "host",
          // As the application is started: each preview proxy would compile its TypeScript anew.
          env: { NODE_COMPILE_CACHE: join(import.meta.dirname, "node_modules", ".cache", "host") },
          maxWorkers,
          setupFiles: "testing/patience.ts",
          include: [hostTests],
          exclude: [...notHost, ...threadTests],
          environment: "node",
          ...limits,
        },
      },
      {
        test: {
          name: "application",
          globalSetup: "testing/scaffold.ts",
          setupFiles: "testing/patience.ts",
          include: ["e2e/**/*.test.ts", ...heavyTests],
          environment: "node",
          maxWorkers,
          ...limits,
        },
      },
      {
        extends: "./vite.config.ts",
        root: ".",
        plugins: [withoutPackageSourceMaps],
        // Found before the tests run: a dependency found later reloads the page in their middle.
        // Forced, because the cache does not notice when sources begin to import another package.
        optimizeDeps: { entries: ["ui/**/*.{ts,tsx}"], force: true },
        test: {
          name: "ui",
          maxWorkers,
          include: screenTests,
          setupFiles: ["testing/patience.ts", "testing/screen-setup.ts"],
          ...limits,
          browser: {
            enabled: true,
            headless: true,
            // The first page waits until the packages are optimised, while the host tests start.
            connectTimeout: 600_000,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: { executablePath: headlessBrowser, args: testBrowserFlags },
            }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
    ],
  },
});
