import { execFileSync } from "node:child_process";
import { appendFileSync, mkdirSync, mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll } from "vitest";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { apps, chats, closeDatabase, db, initializeDatabase } from "#host/core/database/index.ts";
import { getAppsFolder, resetAppsFolderCache, setShellUserData } from "#host/core/folders.ts";
import { readSettings, setSecretStore } from "#host/core/settings/index.ts";
import { openSecretStore } from "#host/desktop/secrets.ts";
import { createSubsystems } from "#host/main/subsystems.ts";
import { searchPathReady } from "#host/runner/node/search-path.ts";
import { TestDesktop } from "./desktop.ts";
import { writeFiles } from "./files.ts";
import { reserveAppPorts } from "./ports.ts";
import { deleteMeanwhile } from "./processes.ts";
import { commitFirst, startRepository } from "./repository.ts";

export interface TestApp {
  id: number;
  folder: string;
  /** Runs git in the app's folder and returns what it prints. */
  git(...args: string[]): string;
  write(files: Record<string, string>): void;
}

/** Starting processes is what takes a test its time, and maintenance would add one to every commit. */
const gitConfig = "[maintenance]\n\tauto = false\n";

export type TestHost = ReturnType<typeof startTestHost>;

/**
 * The host as `host/main` wires it, in a temporary home, for all tests of one file. They share its
 * database and settings, as they share its actors: each test adds apps and chats of its own.
 */
export function startTestHost() {
  const { start, stop, ...host } = createTestHost();
  beforeAll(start);
  afterAll(stop);
  return host;
}

/**
 * Starts a host outside of a test, for benchmarks. A process can start only one. It may go on in the
 * home of one that was killed.
 */
export function createTestHost(home = realpathSync(mkdtempSync(join(tmpdir(), "morvint-host-")))) {
  const userData = join(home, ".config", "morvint-studio");
  const desktop = new TestDesktop();
  const subsystems = createSubsystems(() => desktop.shell);
  const ports = reserveAppPorts();
  let appCount = 0;

  async function start(): Promise<void> {
    Object.assign(process.env, { HOME: home, XDG_CONFIG_HOME: dirname(userData) });
    Object.assign(process.env, (await ports).env);
    mkdirSync(userData, { recursive: true });
    setShellUserData(userData);
    resetAppsFolderCache();
    setSecretStore(openSecretStore(userData, null), { mode: "production" });
    subsystems.registerHandlers();
    initializeDatabase();
    await subsystems.start(readSettings());
    subsystems.resumeWork();
    // The search replaces PATH, which a test may want to change itself.
    await searchPathReady();
  }

  async function stop(): Promise<void> {
    await Promise.all(subsystems.cleanupSteps.map(async ({ run }) => run()));
    subsystems.dispose();
    closeDatabase();
    (await ports).release();
    deleteMeanwhile(home);
  }

  function openWindow(): TestWindow {
    const window = new TestWindow();
    windowRegistry.ensureRegistered(window);
    return window;
  }

  /** An app in the apps folder, with its files committed on "main". */
  function addApp(
    files: Record<string, string> = { "README.md": "# App\n" },
    row: Partial<typeof apps.$inferInsert> = {},
  ): TestApp {
    const path = `app-${++appCount}`;
    const folder = join(getAppsFolder(), path);
    const git = (...args: string[]) =>
      execFileSync("git", args, { cwd: folder, encoding: "utf8" }).trim();
    writeFiles(folder, files);
    startRepository(folder);
    appendFileSync(join(folder, ".git", "config"), gitConfig);
    commitFirst(folder);
    const { id } = db
      .insert(apps)
      .values({ name: path, path, ...row })
      .returning()
      .get();
    return { id, folder, git, write: (more) => writeFiles(folder, more) };
  }

  function addChat(appId: number, row: Partial<typeof chats.$inferInsert> = {}): number {
    return db
      .insert(chats)
      .values({ appId, ...row })
      .returning()
      .get().id;
  }

  return {
    start,
    stop,
    home,
    userData,
    desktop,
    subsystems,
    window: openWindow(),
    openWindow,
    addApp,
    addChat,
  };
}
