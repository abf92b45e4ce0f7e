/*
 * Checks how `chooseFile` asks each platform's dialog and reads its answer, without showing a
 * dialog. Most tests replace `run` with a recorder that returns a prepared result, so both the
 * arguments sent and the path read back can be compared. The last group starts a private session
 * bus, where a second connection plays the desktop's portal, and runs only where a bus program is
 * installed.
 */
import { homedir, tmpdir } from "node:os";
import { describe, expect, test } from "vitest";
import type { ProgramResult } from "#host/base/run-program.ts";
import { chooseFile } from "./file-dialogs.ts";
import { SessionBus } from "./session-bus.ts";
import { type System, thisSystem } from "./system.ts";
import { hasBusProgram, startTestBus } from "./test-support/test-bus.ts";

/**
 * Nothing listens at this address, so connecting fails and the Linux cases go on to zenity,
 * whatever desktop the tests run on.
 */
const noBus = { DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" };

/**
 * The `run` of this system starts nothing: it notes the call and reports success with empty
 * output, except for what `result` overrides.
 */
function systemThatAnswers(platform: NodeJS.Platform, result: Partial<ProgramResult>) {
  const calls: { program: string; args: string[]; env: Record<string, string> | undefined }[] = [];
  const system: System = {
    ...thisSystem,
    platform,
    env: noBus,
    run: async (program, args, options) => {
      calls.push({ program, args, env: options?.env });
      return { code: 0, output: "", timedOut: false, ...result };
    },
  };
  return { system, calls };
}

/**
 * Quotes, a semicolon and `$(...)` would all take effect if the title were pasted into a script or
 * a shell command.
 */
const title = 'Your "apps"; $(whoami)';

// A cancelled dialog looks different by platform: exit code 1 from zenity, empty output from the
// other two. The macOS path also loses the slash that ends a folder there.
test.each<[NodeJS.Platform, Partial<ProgramResult>, string[] | null]>([
  ["linux", { output: "/home/ann/My Apps\n" }, ["/home/ann/My Apps"]],
  ["linux", { code: 1 }, null],
  ["darwin", { output: "/Users/ann/My Apps/\n" }, ["/Users/ann/My Apps"]],
  ["darwin", { output: "\n" }, null],
  ["win32", { output: "C:\\Users\\ann\\My Apps" }, ["C:\\Users\\ann\\My Apps"]],
  ["win32", { output: "" }, null],
])("on %s the dialog's answer %j gives %j", async (platform, result, chosen) => {
  const { system } = systemThatAnswers(platform, result);
  expect(await chooseFile({ title, folders: true }, system)).toEqual(chosen);
});

test("the title never becomes part of a script", async () => {
  const onMac = systemThatAnswers("darwin", {});
  await chooseFile({ title, folders: true }, onMac.system);
  expect(onMac.calls[0]?.args).toEqual([
    "-e",
    expect.not.stringContaining("whoami"),
    title,
    homedir(),
  ]);

  const onWindows = systemThatAnswers("win32", {});
  await chooseFile({ title, folders: true }, onWindows.system);
  // The script is the last argument, as base64 of UTF-16LE text, so it has to be decoded before a
  // search in it means anything.
  expect(Buffer.from(onWindows.calls[0]!.args.at(-1)!, "base64").toString("utf16le")).not.toContain(
    "whoami",
  );
  expect(onWindows.calls[0]?.env).toMatchObject({ DIALOG_TITLE: title });
});

// A folder that doesn't exist gives way to the home folder. Exit code 1 just ends the call as a
// cancel, as only the arguments matter here.
test.each([
  [tmpdir(), tmpdir()],
  ["/gone", homedir()],
])("asked to begin in %s, the dialog begins in %s", async (startIn, first) => {
  const { system, calls } = systemThatAnswers("linux", { code: 1 });
  await chooseFile({ title, folders: true, startIn }, system);
  expect(calls[0]?.args).toContain(`--filename=${first}/`);
});

test("says what is missing where nothing can show a dialog", async () => {
  const { system } = systemThatAnswers("linux", {});
  const run = () => Promise.reject(new Error("spawn zenity ENOENT"));
  await expect(chooseFile({ title, folders: true }, { ...system, run })).rejects.toThrow("zenity");
});

describe.runIf(hasBusProgram)("the dialog of the user's desktop", () => {
  test.each([
    [0, ["file:///home/ann/My%20Apps%20%C3%A4"], ["/home/ann/My Apps ä"]],
    [1, [], null],
  ])("answers %i with %j", async (response, uris, chosen) => {
    const bus = await startTestBus();
    // Connects before `chooseFile` does, so the client gets the second name on this bus, ":1.1",
    // which appears as `1_1` in the request path below.
    const portal = await SessionBus.connect(bus.env);
    let wish: unknown;
    await portal.serve("org.freedesktop.portal.Desktop", ({ member, body }) => {
      wish = [member, body?.[1]];
      const path = "/org/freedesktop/portal/desktop/request/1_1/morvint";
      // The signal goes out before the call has its reply, so the test passes only if the client
      // listens before it calls.
      portal.emit({
        path,
        interface: "org.freedesktop.portal.Request",
        member: "Response",
        signature: "ua{sv}",
        body: [response, [["uris", ["as", uris]]]],
      });
      return ["o", [path]];
    });
    const { system, calls } = systemThatAnswers("linux", {});
    expect(await chooseFile({ title, folders: true }, { ...system, env: bus.env })).toEqual(chosen);
    expect(wish).toEqual(["OpenFile", title]);
    expect(calls).toEqual([]);
    portal.close();
    await bus.stop();
  });

  // The bus runs, but nobody serves the portal's name on it, so the call fails and the fallback is
  // taken.
  test("gives way to zenity where the desktop has none", async () => {
    const bus = await startTestBus();
    const { system, calls } = systemThatAnswers("linux", { output: "/srv\n" });
    expect(await chooseFile({ title, folders: true }, { ...system, env: bus.env })).toEqual([
      "/srv",
    ]);
    const args = [
      "--file-selection",
      "--directory",
      `--title=${title}`,
      `--filename=${homedir()}/`,
    ];
    expect(calls).toEqual([{ program: "zenity", args, env: undefined }]);
    await bus.stop();
  });
});
