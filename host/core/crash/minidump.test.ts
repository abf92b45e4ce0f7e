/*
 * Checks the parser against dumps built in memory and against one written by a real browser. The
 * built dumps go through writeDump and parseMinidump with an explicit platform, so the results do
 * not depend on the machine running the tests. The later tests cover address marks, limits on
 * annotations and damaged input. The last one starts a browser, kills it with a signal and reads
 * the file it leaves behind.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { globSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, test, vi } from "vitest";
import { findBrowser } from "#host/desktop/browser-path.ts";
import { type NativeCrashSummary, parseMinidump, readMinidumpFile } from "./minidump.ts";
import { elfRecord, pdbRecord, writeDump } from "./test-support/test-dump.ts";

const accessViolation = 0xc0000005;

/**
 * The platform to read for, the parts to build the dump from, and the expected fields besides the
 * exception code.
 */
type Case = [NodeJS.Platform, Parameters<typeof writeDump>[0], Partial<NativeCrashSummary>];

const cases: Record<string, Case> = {
  "a write near zero": [
    "win32",
    { code: accessViolation, parameters: [1n, 0x10n] },
    { crashReason: "ACCESS_VIOLATION", accessType: "write", faultAddress: "0x10" },
  ],
  "a call into nowhere": [
    "win32",
    { code: accessViolation, parameters: [8n, 0x7ff6a0001000n] },
    { crashReason: "ACCESS_VIOLATION", accessType: "execute", faultAddress: "non-null" },
  ],
  "a page that could not be loaded": [
    "win32",
    { code: 0xc0000006, parameters: [0n, 0n, 0xffffffffc000009an] },
    {
      crashReason: "IN_PAGE_ERROR",
      accessType: "read",
      faultAddress: "0x0",
      inPageErrorStatus: "0xc000009a",
    },
  ],
  "no memory": [
    "win32",
    { code: 0xe0000008, parameters: [65536n] },
    { crashReason: "OUT_OF_MEMORY", oomAllocationSizeBytes: 65536 },
  ],
  "a broken stack": [
    "win32",
    { code: 0xc0000409, parameters: [7n] },
    { crashReason: "STACK_BUFFER_OVERRUN", fastFailCode: 7 },
  ],
  "a bad access": [
    "darwin",
    { code: 1, address: 8n },
    { crashReason: "EXC_BAD_ACCESS", faultAddress: "0x8" },
  ],
  "a bad access without an address": [
    "darwin",
    { code: 1, address: 8n, parameters: [0n, 13n] },
    { crashReason: "EXC_BAD_ACCESS" },
  ],
  "a segmentation fault": [
    "linux",
    { code: 11, address: 0x18n },
    { crashReason: "SIGSEGV", faultAddress: "0x18" },
  ],
  "one without an address": [
    "linux",
    { code: 11, flags: 128, address: 0x18n },
    { crashReason: "SIGSEGV" },
  ],
  "an unknown code": ["linux", { code: 99 }, {}],
};

test.each(Object.entries(cases))("explains %s", (_name, [platform, parts, details]) => {
  // The whole summary is compared, so a fact that shows up where the case lists none fails it. For
  // "an unknown code" that leaves just the number 99.
  expect(parseMinidump(writeDump(parts), platform, "x64")).toEqual({
    exceptionCode: parts.code,
    ...details,
  });
});

/**
 * Rising byte values make a changed order visible in the expected ids.
 */
const identifier = Buffer.from("00112233445566778899aabbccddeeff", "hex");

test("names the module that was running, and its exact build", () => {
  // The pointer lies 0x10 bytes behind the base of 0x5000, which gives the expected offset.
  const at = { code: 11, instructionPointer: 0x5010n };
  const module = { base: 0x5000n, size: 0x100 };
  // The age 0x1a appears as the last two digits of the expected id, and the path is reduced to its
  // file name.
  const pdb = pdbRecord(identifier, 0x1a, "D:\\build\\app.pdb");
  const onWindows = { ...module, name: "C:\\Apps\\app.exe", codeView: pdb };
  expect(parseMinidump(writeDump({ ...at, module: onWindows }), "win32", "x64")).toMatchObject({
    faultingModule: "app.exe",
    faultingOffset: "0x10",
    faultingDebugFile: "app.pdb",
    faultingDebugId: "33221100554477668899AABBCCDDEEFF1A",
  });
  // The build id has 8 of 16 bytes. The expected id therefore has 16 digits from it, 16 zeros of
  // padding and one more zero for the age. The debug file falls back to the module's name, as the
  // record holds none.
  const onLinux = {
    ...module,
    name: "/usr/lib/app.so",
    codeView: elfRecord(identifier.subarray(0, 8)),
  };
  expect(parseMinidump(writeDump({ ...at, module: onLinux }), "linux", "x64")).toMatchObject({
    faultingModule: "app.so",
    faultingDebugFile: "app.so",
    faultingDebugId: "332211005544776600000000000000000",
  });
  // 0x5100 is base plus size, the first address outside the module.
  const elsewhere = writeDump({ ...at, instructionPointer: 0x5100n, module: onLinux });
  expect(parseMinidump(elsewhere, "linux", "x64")).not.toHaveProperty("faultingModule");
});

test("takes marks out of addresses", () => {
  // Declares the top byte of an address to be marks.
  const addressMask = 0xff00000000000000n;
  const parse = (address: bigint) =>
    parseMinidump(writeDump({ code: 11, address, addressMask }), "linux", "x64")?.faultAddress;
  // Bit 55 is clear, so the top byte 0x2a is cleared and 0x10 remains.
  expect(parse(0x2a00000000000010n)).toBe("0x10");
  // Bit 55 is set, so the top byte is filled with ones and the address is far from zero.
  expect(parse(0x0080000000000010n)).toBe("non-null");
});

describe("annotations", () => {
  const annotationsOf = (parts: Partial<Parameters<typeof writeDump>[0]>) =>
    parseMinidump(writeDump({ code: 11, ...parts }), "linux", "x64");

  test("keep the first value of a key", () => {
    // Both lists hold "ptype". The value from the first list has to win, also in the field copied
    // to the summary itself.
    const summary = annotationsOf({
      annotations: [
        ["ptype", "renderer"],
        ["", "nothing"],
      ],
      processAnnotations: [
        ["ptype", "browser"],
        ["prod", "Morvint"],
      ],
    });
    expect(summary).toMatchObject({
      ptype: "renderer",
      annotations: { ptype: "renderer", prod: "Morvint" },
    });
  });

  test("are bounded, and then only known ones are added", () => {
    // With the long key these make 33 entries ahead of "pid" and "foo".
    const many = Array.from({ length: 32 }, (_, index): [string, string] => [`note-${index}`, "x"]);
    const annotations = annotationsOf({
      annotations: [["k".repeat(100), "v".repeat(600)], ...many, ["pid", "7"], ["foo", "x"]],
    })?.annotations;
    // Of 35 entries 33 remain. "foo" is missing and "pid" is there, so one of the notes had to
    // give way.
    expect(Object.keys(annotations!)).toHaveLength(33);
    // Keys are cut to 64 characters and values to 512.
    expect(annotations).toMatchObject({ ["k".repeat(64)]: "v".repeat(512), pid: "7" });
    expect(annotations).not.toHaveProperty("foo");
  });
});

test("a damaged file never fails", () => {
  const dump = writeDump({
    code: 11,
    instructionPointer: 0x5010n,
    module: { base: 0x5000n, size: 0x100, name: "app", codeView: elfRecord(identifier) },
    annotations: [["ptype", "browser"]],
  });
  // There is no expectation in these loops: an exception thrown by the parser fails the test.
  for (let length = 0; length < dump.length; length += 7)
    parseMinidump(dump.subarray(0, length), "linux", "x64");
  for (let at = 0; at < dump.length; at += 4) {
    // A fresh copy for each position keeps the damage to a single number.
    const damaged = Buffer.from(dump);
    // The position is held 4 bytes before the end, or the write itself would throw.
    damaged.writeUInt32LE(0xffffffff, Math.min(at, dump.length - 4));
    parseMinidump(damaged, "linux", "x64");
  }
  // The text is longer than the 32 bytes of a header, so it is refused for its signature and not
  // for its length.
  expect(parseMinidump(Buffer.from("not a dump, but a text that is long enough"))).toBeNull();
  // The signature stays intact here, so null has to come from a later step.
  const notACrash = Buffer.from(dump);
  notACrash.writeUInt32LE(7, 32);
  expect(parseMinidump(notACrash)).toBeNull();
});

test("reads what the installed browser writes when it crashes", async () => {
  const folder = mkdtempSync(join(tmpdir(), "minidump-"));
  // Port 0 lets the system choose a free one, so parallel runs do not collide.
  const args = ["--headless=new", "--no-sandbox", `--user-data-dir=${folder}/profile`];
  const browser = spawn(findBrowser()!.path, [...args, "--remote-debugging-port=0"], {
    stdio: ["ignore", "ignore", "pipe"],
    env: { ...process.env, BREAKPAD_DUMP_LOCATION: folder },
  });
  // Listening starts before the kill, so the exit cannot be missed.
  const exited = once(browser, "exit");
  // The first output shows that the browser is running before it is killed.
  await once(browser.stderr, "data");
  browser.kill("SIGSEGV");
  await exited;
  // The dump may appear after the exit. The failing expectation makes waitFor try again until the
  // file is there.
  const summary = await vi.waitFor(async () => {
    const [dump] = globSync(`${folder}/pending/*.dmp`);
    expect(dump).toBeDefined();
    return readMinidumpFile(dump!);
  });
  expect(summary).toMatchObject({ crashReason: "SIGSEGV", ptype: "browser" });
  // An ELF build id gives 32 digits and its age of 0 one more.
  expect(summary?.faultingDebugId).toMatch(/^[0-9A-F]{33}$/);
  // Retries help when the profile folder is still busy.
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 });
});
