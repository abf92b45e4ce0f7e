/*
 * Checks that a running app follows when its files change by way of the application rather than an
 * editor. The first test makes such a change in several ways and waits until the server answers
 * with the text of the new code. The second looks at the process itself: once a database file that
 * the server holds open is replaced, another process has to take over.
 */
import { expect, test } from "vitest";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { openGitHubOps } from "#host/github/test-support/test-ops.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { smallServer } from "#host/runner/test-support/small-server.ts";
import { commit, openPreview } from "#host/versions/test-support/test-preview.ts";
import { startTestHost } from "#testing/host.ts";

const host = startTestHost();
const { window } = host;

/** Its branch "other" has another server. */
async function startApp() {
  // What the server writes while it runs, such as server.pid, stays out of git, so it never counts
  // as an uncommitted change. The server's code is let back in by the last rule.
  const app = addRunnableApp(host, {
    ".gitignore": "port\nserver.*\n!server.cjs\n",
    "next.cjs": smallServer("Moved"),
  });
  app.git("branch", "other");
  app.git("switch", "--quiet", "other");
  commit(app, { "server.cjs": smallServer("Other") });
  // The dash means the branch before this one, so its name need not be known.
  app.git("switch", "--quiet", "-");
  await app.start();
  await expect.poll(app.phase).toBe("ready");
  return app;
}
type RunningApp = Awaited<ReturnType<typeof startApp>>;

/**
 * Each entry changes the app and returns the text that its server should answer with afterwards.
 */
const waysToChange: Record<string, (app: RunningApp) => Promise<string>> = {
  async "a discard"(app) {
    const { appId } = app;
    app.write({ "server.cjs": smallServer("Unsaved") });
    await app.restart();
    // Proves that the unsaved code is really running. Without this, "Hello" at the end could come
    // from a server that never changed.
    expect(await app.get()).toContain("Unsaved");
    const files = await window.request(gitContracts.getUncommittedFiles, { appId });
    await window.request(gitContracts.discardChanges, { appId, files });
    return "Hello";
  },
  async "another branch"({ appId }) {
    const ops = await openGitHubOps(window, appId);
    await ops.run({ type: "switch", branch: "other" });
    return "Other";
  },
  async "a merge"({ appId }) {
    const ops = await openGitHubOps(window, appId);
    await ops.run({ type: "merge", branch: "other" });
    return "Other";
  },
  async "a look at a version"(app) {
    const preview = await openPreview(window, app.appId);
    await preview.run({ type: "SELECT_VERSION", versionId: app.git("rev-parse", "other") });
    return "Other";
  },
  async "a moved file"(app) {
    const entries = [{ from: "next.cjs", to: "server.cjs", overwrite: true }];
    await window.request(fileManagerContracts.movePaths, { appId: app.appId, entries });
    return "Moved";
  },
};

test.each(Object.entries(waysToChange))(
  "a running app shows what %s changes",
  async (_, change) => {
    const app = await startApp();
    const text = await change(app);
    // A request can fail while the server restarts. Its error becomes text that doesn't match, and
    // the poll goes on.
    await expect.poll(() => app.get().catch(String)).toContain(text);
  },
);

test("a server does not go on with a database that was replaced", async () => {
  // Opens the file without ever closing it, so the process keeps the old file even when another
  // one takes its name.
  const opened = 'require("node:fs").openSync("clients.db", "r+");\n';
  const app = addRunnableApp(host, {
    ".gitignore": "port\nserver.*\n!server.cjs\n",
    "server.cjs": opened + smallServer("Hello"),
    "clients.db": "Tom",
  });
  const { appId } = app;
  // Taken before the second commit, so this version has "Tom" where the branch goes on to "Tom,
  // Lily".
  const version = app.git("rev-parse", "HEAD");
  commit(app, { "clients.db": "Tom, Lily" });
  await app.start();
  await expect.poll(app.phase).toBe("ready");
  const first = app.read("server.pid");

  app.write({ "clients.db": "Tom, Lily, Sam" });
  const files = await window.request(gitContracts.getUncommittedFiles, { appId });
  await window.request(gitContracts.discardChanges, { appId, files });
  // A new process number shows that the server was started again. The discard takes the file from
  // "Tom, Lily, Sam" back to "Tom, Lily".
  await expect.poll(() => app.read("server.pid")).not.toBe(first);
  await expect.poll(app.phase).toBe("ready");
  // Read only once the app is ready again, so that it belongs to the server which the look at the
  // older version has to replace.
  const second = app.read("server.pid");

  const preview = await openPreview(window, appId);
  await preview.run({ type: "SELECT_VERSION", versionId: version });
  await expect.poll(() => app.read("server.pid")).not.toBe(second);
});
