/*
 * Fills the application with nearly everything that can outlast a reset: running programs, a
 * paired phone, an unfinished answer, a task, a mission, a backup and files of older versions. It
 * then resets and checks in two stages. Programs and app folders have to be gone while this
 * process still runs; the rest is checked after finishReset, which stands for the next start.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { importContracts } from "#bridge/contracts/import.ts";
import { mcpContracts } from "#bridge/contracts/mcp.ts";
import { missionContracts } from "#bridge/contracts/mission.ts";
import { morvintContracts as morvint } from "#bridge/contracts/morvint.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { terminalContracts } from "#bridge/contracts/terminal.ts";
import { mcpClientManager } from "#host/agent/mcp/client-manager.ts";
import { everythingScript } from "#host/agent/mcp/test-support/servers.ts";
import { createTask } from "#host/automation/tasks/records.ts";
import { BackupManager } from "#host/core/backups.ts";
import { getDatabasePath, initializeDatabase } from "#host/core/database/index.ts";
import { getAppsFolder, getWorkspacesFolder } from "#host/core/folders.ts";
import { finishReset } from "#host/core/reset-user-data.ts";
import { getSettingsPath } from "#host/core/settings/index.ts";
import { KeyStore } from "#host/relay/identity/key-store.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { TestChat } from "#testing/chat.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { TestPhone } from "#testing/phone.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { cloudAccount, MobileCloud, pairingCode } from "#testing/services/mobile-cloud.ts";

const cloud = new MobileCloud();
serveForTests(cloud);
const model = scriptModel();
const host = startTestHost();
const { window, userData } = host;

/** What this process has started, with all that came of it. */
function startedPrograms(): string[] {
  // The equals signs leave out the headings, so each row is a process: its number, its parent's,
  // its state, then the command split into words.
  const table = execFileSync("ps", ["-eo", "pid=,ppid=,stat=,args="], { encoding: "utf8" });
  const rows = table.split("\n").map((line) => line.trim().split(/\s+/));
  // Goes down from parent to child, so that a program started by a shell is found too. Left out
  // are processes that have ended but still have a row, and the ps that makes this very list.
  const below = (parent: string): string[] =>
    rows
      .filter(
        ([, ppid, state, program]) =>
          ppid === parent && !state?.startsWith("Z") && program !== "ps",
      )
      .flatMap(([pid = "", , , ...program]) => [program.join(" "), ...below(pid)]);
  return below(String(process.pid));
}

/**
 * Needs the login and the relay connection first; then the phone asks, and the window approves
 * with the code.
 */
async function pairPhone(): Promise<TestPhone> {
  await window.request(morvint.directLogin, cloudAccount);
  await window.request(morvint.connectRelay, undefined);
  const phone = new TestPhone(cloud);
  const pairing = { pairingId: phone.requestPairing(), verificationCode: pairingCode };
  await window.request(morvint.approvePairing, pairing);
  return phone;
}

test("a reset leaves no file, no row, no program and no phone, and spares the user's own folders", async () => {
  const app = addRunnableApp(host);
  await app.start();
  await expect.poll(app.phase).toBe("ready");
  await window.request(terminalContracts.open, { appId: app.id, cols: 80, rows: 24 });

  const phone = await pairPhone();
  // The result 42 is not part of the command's own text, so seeing it proves that the shell ran
  // it.
  phone.send("terminal.exec", { workspaceId: `app_${app.id}`, command: "echo $((6 * 7))" });
  await expect.poll(() => phone.terminalText()).toContain("42");

  // The answer stays half finished, and submit is not awaited. Waiting for the request makes sure
  // that the reset meets a chat in the middle of its answer.
  const answer = model.stream("Half of ");
  void (await TestChat.open(window, host.addChat(app.id))).submit("Hello");
  await answer.requested;
  createTask({ title: "Orders", prompt: "Check", scheduleMinutes: 60, projectId: app.id });
  const mission = { projectId: null, title: "Launch", objective: "Ship" };
  await window.request(missionContracts.createMission, mission);
  const server = { name: "Files", transport: "stdio", command: process.execPath } as const;
  const { id } = await window.request(mcpContracts.createServer, {
    ...server,
    args: [everythingScript],
    enabled: true,
  });
  // Listing the tools needs a connection, and over stdio that means a running program for the
  // reset to end.
  await mcpClientManager.listTools(id);

  const files = { settingsFile: getSettingsPath(), dbFile: getDatabasePath(), version: "1.0.0" };
  await new BackupManager(files).createBackup();
  writeFiles(userData, { "sqlite.db": "old chats", "skills/mine.md": "", "browser/Cookies": "" });
  // Lies outside the user data and is imported without a copy, so the app's folder is the user's
  // own one.
  const own = join(host.home, "projects", "mine");
  writeFiles(own, { "package.json": "{}" });
  await window.request(importContracts.importApp, { path: own, appName: "Mine", skipCopy: true });

  await window.request(systemContracts.resetAll, undefined);
  // The shell that would end them if this process were killed ends with it.
  const watcher = expect.stringContaining("while read -r line");
  // The programs need a moment to end, hence the poll. The list must match exactly, so one
  // leftover program fails the test.
  await expect.poll(startedPrograms).toEqual([watcher]);
  expect([getAppsFolder(), getWorkspacesFolder()].flatMap((folder) => readdirSync(folder))).toEqual(
    [],
  );
  expect(existsSync(join(own, "package.json"))).toBe(true);

  // What the next start does first.
  finishReset(userData);
  // In it are the folders that were found empty above.
  expect(readdirSync(userData)).toEqual(["Morvint Studio"]);
  // Opened only after the folder was listed, because this creates the database file in it.
  const { $client } = initializeDatabase();
  const tables = $client
    .prepare("SELECT name FROM sqlite_schema WHERE type = 'table'")
    .pluck()
    .all() as string[];
  // SQLite's own tables, the record of migrations and the tables of the full-text search are
  // passed over, since they can have rows in a new database as well.
  const isFilled = (table: string) =>
    !/^sqlite_|_migrations$|_fts/.test(table) &&
    $client.prepare(`SELECT 1 FROM "${table}"`).get() !== undefined;
  expect(tables.filter(isFilled)).toEqual([]);
  // A new KeyStore is asked, so that nothing an earlier one holds in memory can answer.
  expect(new KeyStore().isControllerAllowed(phone.deviceId)).toBe(false);
});
