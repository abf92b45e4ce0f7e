/*
 * Checks how the Windows search path is read and merged, without needing Windows: a fake runner
 * answers for PowerShell and reg.exe and records each call. The last test starts real programs
 * through captureCommandStdout instead.
 */
import { expect, test } from "vitest";
import { type RunProgram, runProgram } from "#host/base/run-program.ts";
import { captureCommandStdout, mergeWindowsPath, WindowsPathReader } from "./windows-path.ts";

/**
 * The only variable the fake reader knows, so %systemroot% can be expanded and %NOT_SET% cannot.
 */
const env = { SystemRoot: "C:\\Windows" };

// In the first case C:\Windows\ and c:\windows are the same entry, and the current spelling stays.
// In the second, "C:\" keeps its backslash and so differs from "c:".
test.each([
  ["C:\\Tools;C:\\Windows\\", "c:\\windows;D:\\Node", "C:\\Tools;C:\\Windows\\;D:\\Node"],
  ["C:\\;c:", "C:\\", "c:;C:\\"],
  ["A;;B ; a\\\\", "", "A;B;a\\\\"],
  ["", "C:\\Git; c:\\git\\ ;D:\\Node", "C:\\Git;D:\\Node"],
])("merges %j with %j", (current, registry, merged) => {
  expect(mergeWindowsPath(current, registry)).toBe(merged);
});

const regOutput = (type: string, value: string) =>
  `\r\nHKEY_CURRENT_USER\\Environment\r\n    Path    ${type}    ${value}\r\n\r\n`;

/** Programs answer what their name or key is mapped to, or fail. */
function readerOf(answers: Record<string, string>) {
  const calls: string[] = [];
  const reader = new WindowsPathReader(async (program, args) => {
    const call = [program, ...args].join(" ");
    calls.push(call);
    // The first key contained in the call decides. Without a match the exit code is 1, which the
    // reader takes as a failure.
    const answer = Object.entries(answers).find(([part]) => call.includes(part))?.[1];
    return { code: answer === undefined ? 1 : 0, output: answer ?? "", timedOut: false };
  }, env);
  return { reader, calls };
}

test("takes the path from PowerShell", async () => {
  const { reader, calls } = readerOf({ "powershell.exe": ";C:\\Windows;D:\\Node;\r\n" });
  // The outer semicolons and the line break are trimmed, and C:\Tools leads because only the
  // current path has it.
  expect(await reader.refreshWindowsPath("C:\\Tools")).toBe("C:\\Tools;C:\\Windows;D:\\Node");
  expect(calls).toHaveLength(1);
  expect(calls[0]).toMatch(
    /^C:\\Windows\\System32\\WindowsPowerShell\\v1\.0\\powershell\.exe -NoProfile/,
  );
});

test("asks reg.exe once PowerShell has failed", async () => {
  // A lone semicolon is what the script prints when both scopes are empty, and it counts as a
  // failure.
  const { reader, calls } = readerOf({
    "powershell.exe": ";\r\n",
    HKLM: regOutput("REG_EXPAND_SZ", "%systemroot%\\system32;%NOT_SET%\\bin"),
    HKCU: regOutput("REG_SZ", "D:\\Node  "),
  });
  // The machine's entries precede the user's. The variable name matches regardless of case, an
  // unknown reference stays as written, and trailing spaces are dropped.
  const path = "C:\\Windows\\system32;%NOT_SET%\\bin;D:\\Node";
  expect(await reader.refreshWindowsPath("")).toBe(path);
  expect(await reader.refreshWindowsPath("")).toBe(path);
  // Two refreshes make one PowerShell call, since the reader remembers that it was of no use.
  expect(calls.filter((call) => call.includes("powershell"))).toHaveLength(1);
});

test("answers null when nothing can be read", async () => {
  expect(await readerOf({}).reader.refreshWindowsPath("C:\\Tools")).toBeNull();
});

test("captures the output of programs that succeed", async () => {
  // Without its time limit, which a busy machine exceeds.
  const run: RunProgram = (program, args) => runProgram(program, args);
  const node = (script: string) => captureCommandStdout(process.execPath, ["--eval", script], run);
  expect(await node("console.log('ä')")).toBe("ä\n");
  // Output printed before a failing exit is discarded.
  expect(await node("console.log('lost'); process.exit(3)")).toBeNull();
  // A program that cannot be started gives null too, not a rejection.
  expect(await captureCommandStdout("/nowhere/program", [])).toBeNull();
});
