/*
 * Checks the sandbox from the outside, mostly by running scripts on real worker threads against a
 * temporary app folder. Two tests go around the thread: one calls the runner directly to replace
 * the host calls and shorten the wall clock, the other drives the budget clock with fake timers.
 * Together they cover how values and errors come back, which limits end a run, what can be read
 * and in which encoding, and which paths are refused.
 */
import { readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { storeMediaManifestEntries } from "#host/apps/files/media-manifest.ts";
import { temporaryRepository } from "#host/git/test-support/test-repository.ts";
import { writeFiles } from "#testing/files.ts";
import { VmBudgetClock } from "./budget-clock.ts";
import { runSandboxScriptInVm } from "./run-in-vm.ts";
import { runSandboxScript, type SandboxRunRequest } from "./run-script.ts";

const app = temporaryRepository();

const run = (script: string, request: Partial<SandboxRunRequest> = {}) =>
  runSandboxScript({ appPath: app.path, script, ...request });
const valueOf = async (script: string) => (await run(script)).value;

/** Starting a thread takes a while, so one script makes all the calls. */
async function outcomesOf(calls: string[]): Promise<unknown> {
  // Each failure becomes its message, so one refused call doesn't reject the whole batch, and the
  // outcomes keep the order of the calls.
  const attempts = calls.map((call) => `${call}.catch((error) => error.message)`);
  return JSON.parse(await valueOf(`await Promise.all([${attempts.join()}])`));
}

// A string comes back as it is, other values as indented JSON. The script with `return` doesn't
// compile as a script and runs as a function body; its trailing comment shows why a line break
// must precede the closing brace. The row with `constructor` makes sure that a function built from
// a host call still sees only the guest's globals.
test.each([
  ["const a = 1; ({ a })", '{\n  "a": 1\n}'],
  ["let nothing", "undefined"],
  ["'a\\0b'", "a\0b"],
  ["const x = await 2;\nreturn `${x}` // models write this", "2"],
  ["(async () => 3)()", "3"],
  ["const depth = (n) => (n ? depth(n - 1) + 1 : 0); depth(512)", "512"],
  [
    "[typeof require, typeof process, typeof fetch, read_file.constructor('return typeof process')(), await import('node:fs').catch(() => 'refused')].join()",
    "undefined,undefined,undefined,undefined,refused",
  ],
])("%j yields %j", async (script, value) => {
  expect(await valueOf(script)).toBe(value);
});

// The last script has 65538 characters but 2 + 2 * 65536 = 131074 bytes, two more than the limit
// of 131072.
test.each([
  ["a syntax error", "let let", /let/],
  ["what the script throws", "throw new TypeError('mine')", /^mine$/],
  ["endless recursion", "const f = () => f() + 1; f()", /stack overflow/],
  ["large allocations", "const all = []; for (;;) all.push(new Uint8Array(1e7))", /out of memory/],
  [
    "many small allocations",
    "let list = null; for (;;) list = { list, text: 'x'.repeat(5000) }",
    /out of memory/,
  ],
  ["a script that is too long", `//${"é".repeat(65_536)}`, /^Sandbox script is too large\.$/],
])("fails on %s", async (_what, script, message) => {
  await expect(run(script)).rejects.toThrow(message);
});

// Three ways not to finish: a loop that catches whatever is thrown in it, a wait in which no guest
// code runs and only a timer can act, and a regular expression that backtracks exponentially.
test.each([
  "for (;;) { try { for (;;); } catch {} }",
  "await new Promise(() => {})",
  "/(a+)+$/.test('a'.repeat(60) + 'b')",
])("%s is stopped when its time is up", async (script) => {
  await expect(run(script, { timeoutMs: 50.9 })).rejects.toThrow(
    "Sandbox script timed out after 50ms of VM execution.",
  );
});

// Called without a thread, since runSandboxScript doesn't take these host calls or this wall
// clock. A timer ends the waiting script; the computing one blocks timers and has to be
// interrupted. The budget of 60 seconds is far too long to be the cause.
test.each([
  ["waits for a host call", "await wait()"],
  ["computes while a host call has paused its budget", "wait(); for (;;);"],
])("the wall clock ends a script that %s", async (_what, script) => {
  const capabilities = { wait: () => new Promise(() => {}) };
  const request = { appPath: app.path, script, timeoutMs: 60_000, wallClockTimeoutMs: 50.9 };
  await expect(runSandboxScriptInVm({ ...request, capabilities }, () => {})).rejects.toThrow(
    "Sandbox host execution timed out after 50ms.",
  );
});

// The notice of list_files sets off the abort while the script is already in its endless loop, so
// the run can't end by itself.
test("a cancelled turn ends a running script", async () => {
  const cancellation = new AbortController();
  const running = run("list_files(); for (;;);", {
    abortSignal: cancellation.signal,
    onHostCall: () => cancellation.abort(),
  });
  await expect(running).rejects.toThrow(/aborted/);
});

test("reads files, attachments and redacted dotenv files", async () => {
  app.write({
    "src/a.txt": "0123456789",
    ".env": "KEY=secret",
    "id.pem": "",
    "nul.txt": "a\0b",
    ".morvint/media/1.csv": "a,b",
  });
  // The script asks for data.csv, while the bytes lie in 1.csv, written above.
  await storeMediaManifestEntries(app.path, [
    {
      requestedLogicalName: "data.csv",
      originalName: "data.csv",
      storedFileName: "1.csv",
      mimeType: "text/csv",
      sizeBytes: 3,
      createdAt: "",
    },
  ]);
  symlinkSync(".env", join(app.path, "alias"));
  // Calls and expectations pair up by position. YSxi is a,b in base64. Reading .env from byte 4
  // skips KEY= and lands on the mask, and the link alias gets the same masking. The listing leaves
  // out .env and id.pem. The 100 reads exceed the 32 host calls that may be outstanding at once,
  // so the rest must queue rather than fail.
  expect(
    await outcomesOf([
      "read_file('src/a.txt', { start: 8, length: 5 })",
      "read_file('src/a.txt', { start: 11 })",
      "read_file('attachments:data.csv', { encoding: 'base64' })",
      "read_file('.env', { start: 4 })",
      "read_file('alias')",
      "read_file('nul.txt')",
      "list_files()",
      "list_files('attachments')",
      "file_stats('src/a.txt')",
      "Promise.all(Array.from({ length: 100 }, () => read_file('src/a.txt'))).then((all) => all.length)",
    ]),
  ).toEqual([
    "89",
    "",
    "YSxi",
    expect.stringMatching(/^\[redacted-\w{6}\]$/),
    expect.stringMatching(/^KEY=\[redacted-\w{6}\]$/),
    "a\0b",
    [".morvint/", "alias", "nul.txt", "src/"],
    ["attachments:data.csv"],
    { size: 10, isText: true, mtime: expect.stringMatching(/Z$/) },
    100,
  ]);
});

test("reads tables as other programs save them, without the mark at their beginning", async ({
  onTestFinished,
}) => {
  const table = "Name;Betrag\nMüller;5";
  writeFileSync(join(app.path, "new.csv"), `\uFEFF${table}`);
  writeFileSync(join(app.path, "unicode.csv"), `\uFEFF${table}`, "utf16le");
  writeFileSync(join(app.path, "old.csv"), table, "latin1");
  const calls = ["new", "unicode", "old"].map((name) => `read_file('${name}.csv')`);
  // Before Müller stand 12 characters. In new.csv the mark adds 3 bytes, so M is at 15 and ü takes
  // 16 and 17: a part that ends after 16 or begins at 17 holds half of it. In unicode.csv a mark
  // of 2 bytes and 12 * 2 make 26, and the name takes 12 bytes.
  const parts = {
    "'new.csv', { length: 7 }": "Name",
    "'new.csv', { start: 15, length: 2 }": "M\uFFFD",
    "'new.csv', { start: 17, length: 4 }": "\uFFFDlle",
    "'old.csv', { start: 12, length: 6 }": "Müller",
    "'unicode.csv', { start: 26, length: 12 }": "Müller",
  };
  const partCalls = Object.keys(parts).map((part) => `read_file(${part})`);
  expect(await outcomesOf([...calls, ...partCalls])).toEqual([
    table,
    table,
    table,
    ...Object.values(parts),
  ]);

  // Set before the run, since the locale is handed over when the thread is created. It decides how
  // the bytes F8 and E1 are read: as Western European text, the first would be ø instead of ř.
  vi.stubEnv("LC_ALL", "cs_CZ.UTF-8");
  onTestFinished(() => void vi.unstubAllEnvs());
  writeFileSync(join(app.path, "czech.csv"), Buffer.from("Dvo\u00F8\u00E1k", "latin1"));
  expect(await valueOf("await read_file('czech.csv')")).toBe("Dvořák");
});

test("refuses paths outside the app and protected ones, also behind links", async () => {
  app.write({ ".git/config": "", ".env/x": "", "a.txt": "" });
  writeFiles(app.home, { "secret.txt": "" });
  symlinkSync(app.home, join(app.path, "home"));
  symlinkSync(".git", join(app.path, "repo"));
  // Each call is paired with a piece of the message it must fail with. The links home and repo
  // have harmless names, so these refusals depend on where a path really leads. The length
  // 20971521 is one byte over the limit and is refused although a.txt is empty.
  const refusals = {
    "read_file('../home/secret.txt')": "Path traversal is not allowed",
    "read_file('C:\\\\x')": "Absolute paths are not allowed",
    "read_file('~/x')": "Home and UNC paths are not allowed",
    "read_file('home/secret.txt')": "cannot access files outside the app",
    "list_files('home')": "cannot list files outside the app",
    "read_file('.GIT/config')": "protected path",
    "read_file('repo/config')": "protected path: repo/config",
    "list_files('repo')": "protected path",
    "read_file('.env/x')": "protected path",
    "read_file('attachments:nope')": "Attachment not found: attachments:nope",
    "read_file(1)": "read_file path must be a string.",
    "read_file('a.txt', { start: -1 })": "read_file start must be a non-negative integer.",
    "read_file('a.txt', { length: 20971521 })": "exceeds the 20971520 byte limit",
  };
  expect(await outcomesOf(Object.keys(refusals))).toEqual(
    Object.values(refusals).map((text) => expect.stringContaining(text)),
  );
  // Needs a run of its own, because outcomesOf keeps only messages and the error's kind must
  // survive the way out of the thread too.
  await expect(run("await file_stats('nope')")).rejects.toMatchObject({
    kind: "not_found",
    message: "File not found: nope",
  });
});

// The first call passes a long string itself; the second hides it in an object, whose length shows
// only once it has been turned into JSON.
test("copies no argument that is longer than any path", async () => {
  const script = (argument: string) => `try { await ${argument} } catch (error) { error.message }`;
  for (const call of [
    "read_file('x'.repeat(1e7))",
    "read_file('a', { encoding: 'x'.repeat(1e7) })",
  ])
    expect(await valueOf(script(call))).toBe("An argument is too long.");
});

test("cuts a long output between characters, and saves all of it", async () => {
  // 262142 bytes and the 3 of the euro sign make 262145, one more than fits. Two of its bytes
  // would still have room, but the sign is dropped whole.
  const { value, truncated, fullOutputPath = "" } = await run("'x'.repeat(262142) + '€'");
  expect([value.length, truncated]).toEqual([262_142, true]);
  // The dots around media stand for either kind of path separator.
  expect(fullOutputPath).toMatch(/\.morvint.media.script-output-[0-9a-f]{16}\.txt$/);
  expect(readFileSync(fullOutputPath, "utf8")).toBe(`${value}€`);
});

test("the clock stands still until the last of overlapping host calls has ended", ({
  onTestFinished,
}) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const onSpent = vi.fn();
  const clock = new VmBudgetClock(100, onSpent);
  // Only the 60 ms after start count: two pauses need two resumes, so the single one here leaves
  // the clock still. After the second resume, 40 ms more make up the 100.
  for (const step of ["start", "pause", "pause", "resume"] as const) {
    clock[step]();
    vi.advanceTimersByTime(60);
  }
  expect([clock.elapsedMs, onSpent.mock.calls.length]).toEqual([60, 0]);
  clock.resume();
  vi.advanceTimersByTime(40);
  expect(onSpent).toHaveBeenCalledOnce();
});
