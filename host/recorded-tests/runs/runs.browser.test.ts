/*
 * Runs real Playwright specs against one small app server and checks the results, events,
 * screenshots and agent replies that come back. The host, the scripted model and the app are
 * shared, so files that one test writes are still there for the next. The tests therefore depend
 * on their order: the first needs an app without specs, and the table of refused runs uses a spec
 * from the test before it. Runs start from the window's request, from a direct call of
 * `runAppTests`, or from the agent's `run_tests` tool.
 */
import { readFileSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { type TestRunStateEvent, testsContracts, testsEvents } from "#bridge/contracts/tests.ts";
import { openPreview } from "#host/versions/test-support/test-preview.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost } from "#testing/host.ts";
import { givePlaywrightBrowser } from "#testing/playwright.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { addRunningApp, spec } from "../test-support/running-app.ts";
import { browserMarkerFile } from "../toolchain/browser-marker.ts";
import { configFileName } from "../toolchain/project-files.ts";
import { runAppTests } from "./run-app-tests.ts";

const model = scriptModel();
const host = startTestHost();
const { window } = host;

/**
 * A mismatch fails after 300 ms and not after Playwright's default of five seconds.
 */
const heading = (text: string) =>
  `await expect(page.locator("h1")).toHaveText("${text}", { timeout: 300 });`;

let app: Awaited<ReturnType<typeof addRunningApp>>;
const run = (testFile?: string, testLine?: number) =>
  window.request(testsContracts.runAppTests, { appId: app.id, testFile, testLine });
const screenshot = async (path = "") =>
  (await window.request(testsContracts.getTestScreenshot, { appId: app.id, path })).dataUrl;

beforeAll(async () => {
  givePlaywrightBrowser(host.home);
  app = await addRunningApp(host);
});

test("the first run prepares the project, and having no specs is no error", async () => {
  // Without `force`, `rmSync` throws on a missing file, so the set-up must have left a marker.
  // Once it is gone, the run has to write it again.
  rmSync(join(app.folder, browserMarkerFile));
  expect(await run()).toEqual({ appId: app.id, results: [], isolation: { mode: "none" } });
  const read = (file: string) => readFileSync(join(app.folder, file), "utf8");
  expect(read(".gitignore")).toContain("\n/test-results/\n");
  expect(read("package.json")).toContain("playwright test --config playwright-velkrinStudio");
  // The marker holds the path of the browser's executable, which lies in the host's home because
  // `givePlaywrightBrowser` put it there.
  expect(read(browserMarkerFile)).toContain(host.home);
  expect(JSON.stringify(window.received(testsEvents.output.channel))).not.toContain("npm warn");

  // As in an earlier version, which could not be restored over what looks like uncommitted work.
  app.write({ ".gitignore": "", "test-results/trace.zip": "" });
  // The emptied .gitignore no longer hides the folder and no run comes in between, so something
  // else has to keep it out of git's status.
  expect(app.git("status", "--porcelain")).not.toContain("test-results");
});

// Playwright starts another browser after each failure, so a run has at most one, as its last test.
test("each spec has its own result, and a test that gets nowhere proves nothing", async () => {
  // Playwright reads a file argument as a regular expression, in which `[a]` stands for the letter
  // a. The brackets show that a spec's path is taken literally.
  app.write({
    "e2e-tests/[a]/shop.spec.ts": spec({ right: heading("Shop") }),
    "e2e-tests/[b]/shop.spec.ts": spec({
      opens: "",
      lost: 'await page.getByText("Buy").click({ timeout: 100 });',
    }),
  });
  const { results, infraError } = await run();
  expect(infraError).toBeUndefined();
  expect(results).toMatchObject([
    { file: "e2e-tests/[a]/shop.spec.ts", status: "passed" },
    {
      file: "e2e-tests/[b]/shop.spec.ts",
      status: "inconclusive",
      tests: [
        { title: "opens", line: 2, status: "passed" },
        { title: "lost", line: 3, status: "inconclusive" },
      ],
    },
  ]);
  // It stays when another spec is run.
  await run("e2e-tests/[a]/shop.spec.ts");
  expect(await screenshot(results[1]?.screenshotPath)).toMatch(/^data:image\/png;base64,iVBOR/);

  // The picture is one byte over the 5 MiB that `readTestScreenshot` accepts. logo.png exists, so
  // refusing it is due to its place outside the results folder and not to a missing file.
  app.write({ "logo.png": "", "test-results/big.png": "x".repeat(5 * 1024 * 1024 + 1) });
  // Both the link and its target end in .png, so just the check of the resolved location can
  // refuse it.
  symlinkSync(join(app.folder, "logo.png"), join(app.folder, "test-results/link.png"));
  for (const file of ["../logo.png", "link.png", "big.png", "results.json"])
    expect(await screenshot(`test-results/${file}`)).toBeNull();
});

test.each([
  ["e2e-tests/[b]/shop.spec.ts", 99, "No test was found at line 99"],
  ["e2e-tests/broken.spec.ts", undefined, "SyntaxError"],
  ["e2e-tests/-x.spec.ts", undefined, "Invalid test file"],
  ["e2e-tests/../x.spec.ts", undefined, "Invalid test file"],
])("running %s at line %s gives no verdict", async (file, line, message) => {
  // This file stays in the app, so the later tests name the spec that they run.
  app.write({ "e2e-tests/broken.spec.ts": "test(" });
  expect((await run(file, line)).infraError?.message).toContain(message);
});

test("a new run begins after the one that it stops has ended, and ends at its time limit", async () => {
  const testFile = "e2e-tests/slow.spec.ts";
  // The promise never settles and `spec` sets Playwright's own timeout to 0, so the run can end
  // only from outside.
  app.write({ [testFile]: spec({ slow: "await new Promise(() => {});" }) });
  // A new window has received nothing from the earlier tests, so its events belong to these two
  // runs.
  const watcher = host.openWindow();
  const first = run(testFile);
  // Output shows that the first run is under way, so the second has something to stop.
  await expect.poll(() => watcher.received(testsEvents.output.channel)).not.toEqual([]);
  // Called directly because the `run` helper passes neither a source nor a time limit.
  const second = runAppTests({ appId: app.id, testFile, source: "agent", timeoutMs: 300 });

  expect((await first).infraError?.message).toBe("Test run stopped.");
  expect((await second).infraError?.message).toContain("limit and was stopped");
  const events = watcher.received(testsEvents.runState.channel) as TestRunStateEvent[];
  expect(events.map(({ source, state }) => `${source} ${state}`)).toEqual([
    "panel started",
    "panel finished",
    "agent started",
    "agent finished",
  ]);
});

test("an undo takes back how the agent's run has prepared the project", async () => {
  const chat = await TestChat.open(window, host.addChat(app.id, { chatMode: "local-agent" }));
  const files = () => app.git("status", "--porcelain", "package.json", "*.config.?s", ".gitignore");
  const manifest = JSON.stringify({ devDependencies: { "@playwright/test": "*" } });
  app.write({ "package.json": manifest, ".gitignore": "", "e2e-tests/a.spec.ts": spec({ a: "" }) });
  // Without the two configs, the agent's run has to prepare the project again. `before` is taken
  // after this, as the state that the undo must return to.
  for (const file of ["playwright.config.ts", configFileName]) rmSync(join(app.folder, file));
  const before = files();
  model.reply({ tools: { run_tests: { testFile: "e2e-tests/a.spec.ts" } } }, "It passes.");
  await chat.send("Run it");
  // If the run had changed nothing, the comparison after the undo would prove nothing.
  expect(files()).not.toBe(before);

  const messageId = (await chat.load()).messages.at(-1)!.id;
  const preview = await openPreview(window, app.id);
  await preview.run({ type: "UNDO", chatId: chat.id, messageId, overwrite: false });
  expect(files()).toBe(before);
});

test("the agent learns what exists, sees the failure, and is told when nothing has changed", async () => {
  const testFile = "e2e-tests/[b]/shop.spec.ts";
  // The expected heading is also the value of a secret in .env, so the report must show it as
  // "[redacted]", while the page's real heading stays readable.
  app.write({
    [testFile]: spec({ wrong: heading("Page not found"), other: "" }),
    ".env": "SHOP_SECRET=Page not found",
  });
  const call = (input: object) => ({ tools: { run_tests: { testFile, ...input } } });
  // A guessed file is answered with the specs that exist, and a guessed title with the spec's
  // tests. "wron" finds the same test as "wrong", so the same failure comes back under another
  // filter and must be recognised.
  model.reply(
    call({ testFile: "e2e-tests/guessed.spec.ts" }),
    call({ grep: "guessed" }),
    call({ grep: "wrong" }),
    call({ grep: "wron" }),
    "It still fails.",
  );
  const chat = await TestChat.open(window, host.addChat(app.id, { chatMode: "local-agent" }));
  await chat.send("Run it");

  // The last request carries the conversation so far, so it has the results of all four calls in
  // their order.
  const messages = model.requests.at(-1)?.messages ?? [];
  const results = messages.filter(({ role }) => role === "tool").map(({ content }) => content);
  expect(results).toEqual([
    expect.stringContaining(`- ${testFile}`),
    expect.stringContaining("- wrong\n- other"),
    expect.stringMatching(
      /"wrong" failed:[^]*Expected: "\[redacted\]"[^]*Received: "Shop"[^]*test-results\/.*\/error-context\.md[^]*attached\.\n\n4 fix attempt/,
    ),
    expect.stringMatching(/did not alter the failure[^]*3 fix attempt/),
  ]);
  // The model gets the screenshot itself, but the answer in the chat must not contain its data.
  expect(JSON.stringify(messages.at(-1))).toContain('"url":"data:image/png;base64,iVBOR');
  expect(await chat.answer()).not.toContain("iVBOR");
});
