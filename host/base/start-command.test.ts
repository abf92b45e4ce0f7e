/*
 * Checks what resolveStartCommand makes of a command, on a made-up Windows disk, so that no real
 * program is looked up or started. A program comes back from onWindows as a list, a script as the
 * one line for the interpreter, so the shape of a result also shows the route taken.
 */
import { expect, test } from "vitest";
import { resolveStartCommand } from "./start-command.ts";

const installed = [
  "C:\\Program Files\\nodejs\\npm.CMD",
  "C:\\Program Files\\nodejs\\node.EXE",
  "C:\\tools\\python3.11.EXE",
  "D:\\app\\node_modules\\.bin\\vite.CMD",
  "D:\\app\\node.EXE",
  "D:\\app\\git.exe",
  "C:\\tools\\git.exe",
];

function onWindows(command: string, ...args: string[]) {
  const { windowsVerbatimArguments, ...start } = resolveStartCommand(command, args, {
    env: { Path: 'C:\\tools;;"C:\\Program Files\\nodejs"' },
    cwd: "D:\\app",
    platform: "win32",
    // Case counts here, unlike on Windows: "npm" matches "npm.CMD" because the default endings are
    // in capitals.
    isFile: (path) => installed.includes(path),
  });
  return windowsVerbatimArguments ? start.args.join(" ") : [start.command, ...start.args];
}

test("on Windows, a name stands for a program on the search path, never for one of the app", () => {
  expect(onWindows("node", "100%", 'a "b"')).toEqual([installed[1], "100%", 'a "b"']);
  // ".11" is no ending of a program, so the endings are still tried after it.
  expect(onWindows("python3.11")).toEqual([installed[2]]);
  expect(onWindows("git.exe")).toEqual(["C:\\tools\\git.exe"]);
  expect(onWindows("missing", "a")).toEqual(["C:\\Windows\\System32\\missing", "a"]);
});

test.each([
  ["plain", ["add", "left-pad"], "add left-pad"],
  ["spaces and carets", ["C:\\Ada Low", "^1.2"], '"C:\\Ada Low" "^1.2"'],
  ["quotation marks, also after a backslash", ['a"&b', 'a\\"b'], '"a""&b" "a\\\\""b"'],
  ["a backslash at the end", ["C:\\Ada Low\\"], '"C:\\Ada Low\\\\"'],
  ["nothing", [""], '""'],
])("on Windows, a script gets its arguments through the interpreter: %s", (_case, args, line) => {
  const program = '"C:\\Program Files\\nodejs\\npm.CMD"';
  // With /s, the interpreter strips the outermost quotation marks and keeps those around the
  // program.
  expect(onWindows("npm", ...args)).toBe(`/d /s /c "${program} ${line}"`);
});

test("what the interpreter would expand is refused, and other systems change nothing", () => {
  expect(() => onWindows("npm", "%PATH%")).toThrow("Cannot pass argument through cmd.exe");
  // A command with a slash is resolved from the working folder, so here the app's own script is
  // found.
  expect(onWindows("node_modules/.bin/vite")).toBe(
    '/d /s /c "D:\\app\\node_modules\\.bin\\vite.CMD"',
  );
  expect(resolveStartCommand("npm", ["%PATH%"], { env: {}, platform: "linux" })).toMatchObject({
    command: "npm",
    args: ["%PATH%"],
  });
});
