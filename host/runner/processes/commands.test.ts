/*
 * Runs real programs (`sh`, `sleep`) through both command runners and compares the exact errors
 * that callers get. One runner gives the program a terminal and the other reports the two streams
 * apart, so their expected results differ. Further tests cover the search path for package
 * managers and the removal of control sequences from terminal output.
 */
import { tmpdir } from "node:os";
import { expect, test } from "vitest";
import { managedPnpmBinDir, managedPnpmEnv } from "./managed-tools.ts";
import { runCommandForOutput } from "./run-command-for-output.ts";
import { runLoggedCommand } from "./run-logged-command.ts";
import { AnsiEscapeStripper, cleanTerminalOutput } from "./terminal-output.ts";

const shell = (line: string) => ({ command: "sh", args: ["-c", line] });

/**
 * `test -t 1` succeeds only when stdout is a terminal, so without one nothing is printed. The
 * carriage return makes 99% overwrite 10%.
 */
const progress = String.raw`test -t 1 && printf '10%%\r\033[32m99%%\033[0m\n'`;

test("on a terminal, a success shows the last frame of a line and a failure every frame", async () => {
  expect(await runCommandForOutput("sh", ["-c", progress])).toEqual({ stdout: "99%", stderr: "" });
  await expect(runCommandForOutput("sh", ["-c", `${progress}; exit 2`])).rejects.toMatchObject({
    message: expect.stringMatching(/^Command 'sh -c .*' exited with code 2$/) as string,
    stdout: "10%\n99%",
    exitCode: 2,
  });
  await expect(runCommandForOutput("sleep", ["600"], { timeoutMs: 20 })).rejects.toThrow(
    "Command 'sleep 600' timed out after 20 ms.",
  );
});

test("a logged command fails in the tool's own words, and a cancelled one as expected", async () => {
  const step = { cwd: tmpdir(), successMessage: "Built", errorPrefix: "No build" };
  await expect(
    runLoggedCommand({ ...step, ...shell("echo out; echo err >&2; exit 1") }),
  ).rejects.toMatchObject({
    kind: "external",
    message: "No build (exit code 1)\n\nSTDOUT:\nout\n\n\nSTDERR:\nerr\n",
  });
  await expect(
    runLoggedCommand({ ...step, ...shell("true"), signal: AbortSignal.abort() }),
  ).rejects.toMatchObject({ kind: "user_cancelled" });
});

test("package managers get a search path of folders that exist, the managed pnpm first", () => {
  // The missing folder and the blank entry are dropped, while the entry with an unexpanded
  // variable stays.
  const { PATH } = managedPnpmEnv({ PATH: "/missing: :$UNSET/bin:/usr/bin" });
  expect(PATH).toBe(`${managedPnpmBinDir()}:$UNSET/bin:/usr/bin`);
});

test.each([
  [["a\x1b", "[31mb\x1b[", "0mc"], "abc"],
  [["\x1b]0;title", "\x07a\x1b]8;;link\x1b", "\\b"], "ab"],
  [[`\x1b]${"x".repeat(8_192)}`, "seen"], "seen"],
  [["abc\bd\t\x07e"], "abd\te"],
  [["\x1b7a\x1b(", "B\x1b[m\x1b8b\x1bP+q\x1b\\c"], "abc"],
  [["a\r\r\n\x1b]8;;x\x1b\\b\x1b]8;;\x1b\\c"], "a\nbc"],
])("terminal output %#", (pieces, text) => {
  // One stripper takes all pieces of a case, because a sequence may be cut between them: in the
  // first case `\x1b` ends one piece and `[31m` starts the next.
  const stripper = new AnsiEscapeStripper();
  expect(cleanTerminalOutput(pieces.map((piece) => stripper.write(piece)).join(""))).toBe(text);
});

test("a logged command fails when it prints its failure and exits with 0", async () => {
  const run = runLoggedCommand({
    ...shell("echo Unable to launch"),
    cwd: import.meta.dirname,
    successMessage: "Opened",
    errorPrefix: "Failed to open",
    failureOutput: /Unable to launch/,
  });
  await expect(run).rejects.toThrow(/^Failed to open.*Unable to launch/s);
});
