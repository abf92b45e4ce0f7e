/*
 * Drives terminals through the requests that windows make, with real shells in the folders of test
 * apps, and checks what each window receives. The `open` helper starts or joins a terminal and
 * gathers its events by session id. Tests wait for output by polling; those about delays replace
 * just the timeout functions, so that the shell's own input and output go on in real time. The
 * last table checks the scrollback by itself, without a shell.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { afterEach, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { terminalContracts, type TerminalDataEvent } from "#bridge/contracts/terminal.ts";
import { searchPathEntries } from "#host/base/search-path.ts";
import { startTestHost } from "#testing/host.ts";
import { isAlive } from "#testing/processes.ts";
import { managedPnpmBinDir } from "../processes/managed-tools.ts";
import { Scrollback } from "./scrollback.ts";
import { ptySessionManager } from "./session-manager.ts";
import { findTerminalShell } from "./shell.ts";

const host = startTestHost();

// Fixes the shell and its profile, so that the results do not depend on the machine's user. A
// login bash reads this profile, which shows whether the shell was started as one.
beforeAll(() => {
  process.env.SHELL = "/bin/bash";
  writeFileSync(join(host.home, ".bash_profile"), "export FROM_PROFILE=yes\n");
});
// Real timers come back before the shells are ended. Sessions left over would count towards the
// limit of five in the next test.
afterEach(() => {
  vi.useRealTimers();
  ptySessionManager.killAll();
});

/**
 * Each call opens a new window unless it is given one, which is how a test reopens a terminal from
 * the same window.
 */
async function open(appId: number, window = host.openWindow()) {
  const opened = await window.request(terminalContracts.open, { appId, cols: 100, rows: 30 });
  const { sessionId } = opened;
  const events = () => window.received(`terminal:data:${sessionId}`) as TerminalDataEvent[];
  return {
    ...opened,
    window,
    events,
    text: () =>
      events()
        .map(({ chunk }) => chunk)
        .join(""),
    exits: () => window.received(`terminal:exit:${sessionId}`),
    // The newline stands for the Enter key; without it the shell would not run the line.
    run: (line: string) =>
      window.request(terminalContracts.write, { sessionId, data: `${line}\n` }),
    close: () => window.request(terminalContracts.close, { sessionId }),
  };
}

test("two windows that open a terminal at once share one shell, which no other window can use", async () => {
  const app = host.addApp();
  // Both requests find no session at first and wait for the shell to be looked up. The one that
  // resumes second must then join what the other has created.
  const [first, second] = await Promise.all([open(app.id), open(app.id)]);
  const { sessionId } = first;
  expect(second.sessionId).toBe(sessionId);
  await first.window.request(terminalContracts.resize, { sessionId, cols: 120, rows: 40 });
  await first.close();
  // `stty size` prints rows before columns, so 120 by 40 reads "40 120". The blank before the
  // closing bracket shows that `NODE_ENV` is empty in the shell.
  await second.run('echo "[$PWD $TERM $FROM_PROFILE $(stty size) $NODE_ENV]"');
  await expect.poll(second.text).toContain(`[${app.folder} xterm-256color yes 40 120 ]`);
  // The first window had closed before the command ran, so none of the answer may reach it.
  expect(first.text()).not.toContain("xterm-256color");
  await expect(first.run("ls")).rejects.toThrow("not attached to this window");
});

test("a terminal runs the user's own pnpm, where there is one", async () => {
  const [ours, own] = [managedPnpmBinDir(), join(host.home, "bin")];
  const profile = join(host.home, ".bash_profile");
  const former = readFileSync(profile);
  // The profile is shared by the tests in this file, so it is put back even when this one fails.
  onTestFinished(() => writeFileSync(profile, former));
  // The managed folder is put first on purpose: the result must have it last, behind the user's
  // own folder.
  writeFileSync(profile, `export PATH="${ours}:${own}:$PATH"\n`);
  const entries = searchPathEntries((await findTerminalShell()).env);
  expect([entries[0], entries.at(-1)]).toEqual([own, ours]);
});

test("a program draws anew for a window that has joined, though its size stays", async () => {
  // Prints the size at each resize it notices, so the text shows which sizes the program has seen,
  // and in what order. The interval keeps it running.
  const program = `const { stdout } = process;
    stdout.on("resize", () => console.log(stdout.rows + " " + stdout.columns));
    setInterval(() => {}, 1000);
    console.log("begun");`;
  const { sessionId, window, run, text } = await open(host.addApp({ "draw.cjs": program }).id);
  await run("node draw.cjs");
  await expect.poll(text).toMatch(/^begun/m);
  const size = { cols: 90, rows: 20 };
  await window.request(terminalContracts.resize, { sessionId, ...size });
  await expect.poll(text).toContain("20 90");
  const replay = () => window.request(terminalContracts.serialize, { sessionId });
  expect(await replay()).toMatchObject(size);

  // The program may see the size in between only after longer than that lasts.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await window.request(terminalContracts.resize, { sessionId, ...size, mustRedraw: true });
  // A poll would move the clock.
  while (!(await replay()).scrollback.includes("19 90")) await setImmediate();
  // Exactly the delay of the redraw, which brings the 20 rows back.
  vi.advanceTimersByTime(100);
  await expect.poll(async () => (await replay()).scrollback).toMatch(/19 90.*20 90/s);
});

test("a page that reloads leaves its terminal, and the shell runs on", async () => {
  const { id } = host.addApp();
  const before = await open(id);
  // A reload ends the document, and with it the attachment, though the window itself remains.
  before.window.reload();
  await expect(before.run("ls")).rejects.toThrow("not attached to this window");
  expect((await open(id, before.window)).sessionId).toBe(before.sessionId);
});

test("a window that joins during a flood gets each character once", async () => {
  const { id } = host.addApp();
  const first = await open(id);
  await first.run("seq 1 200000; exit 3");
  // The second window has to join while numbers are still being printed, so this waits for an
  // early one and not for the end.
  await expect.poll(first.text).toContain("\n100\r");
  const late = await open(id);
  const { sessionId } = late;
  const replay = await late.window.request(terminalContracts.serialize, { sessionId });
  await expect.poll(first.exits).toEqual([{ sessionId, exitCode: 3, signal: null }]);

  const { scrollback, scrollbackEndOffset } = replay;
  // Chunks that end before the replay's end offset are already part of the replay. The rest start
  // at that offset or later, since `serialize` moves the window's next offset there.
  const newer = late.events().filter(({ startOffset }) => startOffset >= scrollbackEndOffset);
  const shown = scrollback + newer.map(({ chunk }) => chunk).join("");
  expect(first.text().match(/^\d+\r$/gm)?.length).toBeGreaterThanOrEqual(199_999);
  // The first window was attached from offset 0, so a position in its text is also an offset. The
  // replay covers the units just before its end offset, and the comparison starts where it begins.
  // Comparing to a boolean keeps a failure from printing these long texts.
  expect(shown === first.text().slice(scrollbackEndOffset - scrollback.length)).toBe(true);
  await expect(first.run("ls")).rejects.toThrow("Terminal session is not running");
});

test("a shell that has exited is kept while a window shows it, and ten minutes longer", async () => {
  const { id } = host.addApp();
  const first = await open(id);
  await first.run("exit");
  await expect.poll(first.exits).toHaveLength(1);
  const second = await open(id);
  // An exited shell is joined and not replaced, and the window learns of the exit from the answer
  // to its open.
  expect(second).toMatchObject({ created: false, exited: { exitCode: 0 } });
  const serialize = () =>
    second.window.request(terminalContracts.serialize, { sessionId: first.sessionId });

  // Set before the closes, because each close starts the waiting time anew and must do so on the
  // fake clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await first.close();
  // The period runs out while the second window is still attached, so the session is kept and the
  // wait begins again.
  vi.advanceTimersByTime(10 * 60_000);
  expect((await serialize()).scrollback).toContain("exit");
  await second.close();
  // Now no window is left, and the same period removes the session.
  vi.advanceTimersByTime(10 * 60_000);
  await expect(serialize()).rejects.toThrow("Terminal session not found");
});

test("a sixth shell ends the one that was used least recently, with its programs", async () => {
  const ids = Array.from({ length: 6 }, () => host.addApp().id);
  const [used, unused] = [await open(ids[0] ?? 0), await open(ids[1] ?? 0)];
  // `exec` puts `sleep` in the place of `sh` under the same process id, so the printed number is
  // that of a program inside the shell. The echoed command has "$$" where the poll wants digits,
  // and the dot marks the end of the number.
  await unused.run("sh -c 'echo pid=$$.; exec sleep 600'");
  await expect.poll(unused.text).toMatch(/pid=\d+\./);
  // Three more make five live shells, the most that are kept without ending one.
  await Promise.all(ids.slice(2, 5).map((id) => open(id)));
  // A write counts as use. The first shell is the oldest by opening, but after this the second has
  // been idle longest.
  await used.run("true");

  expect((await open(ids[5] ?? 0)).evicted).toEqual({ appId: ids[1], appName: unused.appName });
  // Both are null because the session was ended from outside and did not wait for the shell's own
  // exit code.
  expect(unused.exits()).toMatchObject([{ exitCode: null, signal: null }]);
  await expect.poll(() => isAlive(Number(/pid=(\d+)/.exec(unused.text())?.[1]))).toBe(false);
});

test("a move of the app ends its shell, and the next one starts in the new folder", async () => {
  const { id: appId } = host.addApp();
  const { window, exits } = await open(appId);
  const move = { appId, parentDirectory: host.home };
  const { resolvedPath } = await window.request(appContracts.changeAppLocation, move);
  // Checked without a poll: the exit event must have arrived by the time the move is answered.
  expect(exits()).toHaveLength(1);
  expect(await open(appId)).toMatchObject({ created: true, cwd: resolvedPath });
});

// Three different failures: no such app, an app whose folder is missing, and a project with a
// directory of its own, which has its own message.
test("there is no terminal without the app's folder", async () => {
  await expect(open(9_999)).rejects.toMatchObject({ kind: "not_found" });
  const { id } = host.addApp({}, { path: "gone" });
  await expect(open(id)).rejects.toThrow("App folder no longer exists at ");
  const directory = join(host.home, "Away");
  const project = host.addApp({}, { type: "chat", directory });
  await expect(open(project.id)).rejects.toThrow(`The project's folder is missing: ${directory}`);
});

// In the first row "old" is dropped because the empty line after the last break counts as one of
// the 10,000. In the second, mode 2004 is switched on and off again, so just the two modes still
// in force are put before the kept lines. In the third, 524,287 characters of two UTF-16 units and
// the "!" make 1,048,575 units, one short of 2 MiB at two bytes each; the half character that
// would fit is left out.
test.each([
  ["10,000 lines", `old\n${"a\r\n".repeat(9_999)}`, "a\r\n".repeat(9_999)],
  [
    "modes of a program that fills the screen",
    `\u001B[?1049;2004h\u001B[?25l\u001B[?2004l${"a\r\n".repeat(10_000)}`,
    `\u001B[?1049h\u001B[?25l${"a\r\n".repeat(9_999)}`,
  ],
  ["2 MiB of whole characters", `${"😀".repeat(3_000_000)}!`, `${"😀".repeat(524_287)}!`],
])("the scrollback keeps the last %s", (_what, output, kept) => {
  const scrollback = new Scrollback();
  scrollback.append(output);
  expect(scrollback.toString() === kept).toBe(true);
});
