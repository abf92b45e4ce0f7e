/*
 * Checks that an app whose host was stopped during a version operation finds its way back to its
 * branch with its commits. `recordSteps` puts a wrapper in the place of git to copy the app and
 * its checkpoint around each changing command, and `appAt` registers such a copy as an app of its
 * own, as a restart would find it. The other tests take an app at an earlier version, or one with
 * a checkpoint that is of no use, and go on from there.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import {
  addInterruptedApp,
  checkpointFile,
  commit,
  openPreview,
} from "../test-support/test-preview.ts";

const model = scriptModel();
const host = startTestHost();

const checkpointOf = (app: TestApp) => checkpointFile(host.userData, app.id);

/**
 * Copies the app and its checkpoint before and after each git command that changes it: all that a
 * kill between two steps can leave on disk. Returns the folders of the copies.
 */
async function recordSteps(app: TestApp, work: () => Promise<unknown>): Promise<string[]> {
  const root = join(host.home, `steps-${app.id}`);
  mkdirSync(join(root, "bin"), { recursive: true });
  // The wrapper is itself called git, so it needs the full path of the real one to call. This is
  // looked up before the environment points to the wrapper.
  const git = execFileSync("sh", ["-c", "command -v git"], { encoding: "utf8" }).trim();
  // Commands other than checkout, merge and commit go straight to git. The number of a copy is the
  // count of entries in the root, and as `bin` is one of them, the first copy is 001 and the next
  // 002. The exit status is passed on, so the host sees a failure as it would without the wrapper.
  const script = `#!/bin/sh
copy() { to=$(printf '${root}/%03d' $(ls ${root} | wc -l)); mkdir $to; cp -a . $to/app; cp '${checkpointOf(app)}' $to/checkpoint; }
case " $* " in *" checkout "*|*" merge "*|*" commit "*) ;; *) exec ${git} "$@";; esac
copy; ${git} "$@"; status=$?; copy; exit $status`;
  writeFileSync(join(root, "bin/git"), script, { mode: 0o755 });
  // Holds for `work` alone; it is undone even if that fails, so later git commands leave no
  // copies.
  vi.stubEnv("LOCAL_GIT_DIRECTORY", root);
  await work().finally(() => vi.unstubAllEnvs());
  return readdirSync(root).flatMap((name) => (name === "bin" ? [] : join(root, name)));
}

const appAt = (step: string) =>
  addInterruptedApp(host, join(step, "app"), join(step, "checkpoint"));

async function setUp() {
  // Between the two versions one file is changed, one removed and one added, so a checkout has
  // each kind of step to do.
  const app = host.addApp({ "page.txt": "one", "old.txt": "x" });
  const first = app.git("rev-parse", "HEAD");
  app.git("rm", "-q", "old.txt");
  const latest = commit(app, { "page.txt": "two", "new.txt": "y" });
  return { app, first, latest, preview: await openPreview(host.window, app.id) };
}

test("after a kill at any step, the app gets back on its branch with all its commits", async () => {
  const { app, first, latest, preview } = await setUp();
  const steps = await recordSteps(app, async () => {
    await preview.run({ type: "SELECT_VERSION", versionId: first });
    await preview.run({ type: "RESTORE", versionId: first });
  });
  // Two checkouts and a merge.
  expect(steps).toHaveLength(6);

  for (const step of steps) {
    const killed = appAt(step);
    // A kill before the first checkout or after the last leaves the app on main, where nothing
    // needs recovery. A detached copy has to ask for the return instead.
    const wasDetached = killed.git("branch", "--show-current") === "";
    const restarted = await openPreview(host.window, killed.id);
    await restarted.reaches(wasDetached ? "recovery-required" : "closed");
    if (wasDetached) await restarted.run({ type: "RETRY_RETURN" });

    // The one line "## main" means both that the branch is checked out and that no file differs
    // from it.
    expect(killed.git("status", "--porcelain", "--branch"), step).toBe("## main");
    // The former latest version must still be in the history, also in the copies in which the
    // restore is complete.
    expect(killed.git("log", "--format=%H"), step).toContain(latest);
    expect(existsSync(checkpointOf(killed)), step).toBe(false);
  }
});

test("after a restart at an earlier version, answers and deletions return to the branch without a window", async () => {
  const { app, first, preview } = await setUp();
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  // Two apps from the same interrupted state: one is to be answered in and the other deleted, and
  // no preview is opened for either.
  const [answered, deleted] = [app, app].map(({ folder }) =>
    addInterruptedApp(host, folder, checkpointOf(app)),
  );
  writeSettings({ defaultChatMode: "build", autoApproveChanges: true });
  model.reply('<velkrin-studio-write path="answer.txt">three</velkrin-studio-write>');
  const chat = await TestChat.open(host.window, host.addChat(answered!.id));
  await chat.send("Make three");
  const deletion = { appId: deleted!.id, keepProjectFiles: true };
  await host.window.request(appContracts.deleteApp, deletion);

  expect(answered!.git("show", "main:answer.txt")).toBe("three");
  expect(answered!.git("branch", "--show-current")).toBe("main");
  expect(deleted!.git("branch", "--show-current")).toBe("main");
});

const emptySession = {
  appId: 1,
  originBranch: null,
  targetVersionId: null,
  checkedOutVersionId: null,
  exitIntent: { type: "none" },
};

// The first text breaks off in the middle of the JSON. The second can be parsed, but has a version
// number and a state of another form.
test.each([
  ["that can't be read", '{"version":3,'],
  [
    "that an earlier version of the application has left in a restore",
    JSON.stringify({
      version: 2,
      state: { type: "restoring", session: emptySession, fallback: "closed" },
    }),
  ],
])("a checkpoint %s keeps nobody from the versions", async (_what, text) => {
  const { app, first } = await setUp();
  const checkpoint = join(host.home, "checkpoint");
  writeFileSync(checkpoint, text);
  const restarted = addInterruptedApp(host, app.folder, checkpoint);
  const preview = await openPreview(host.window, restarted.id);
  // The app itself is on its branch, so dropping the checkpoint loses nothing.
  await preview.reaches("closed");
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  expect(preview.state.type).toBe("previewing");
});
