/*
 * Checks the two small files that carry crash facts from one run to the next: the sentinel with
 * its start time and active chat, and the record of renderer crashes. The tests write through the
 * module's functions or put raw text in place, then read the result back.
 */
import { existsSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { temporarySettings } from "../settings/test-support/test-store.ts";
import {
  clearCrashSentinel,
  clearRendererCrashRecord,
  getCrashSentinelPath,
  getRendererCrashRecordPath,
  hasCrashSentinel,
  readCrashSentinel,
  readRendererCrashRecord,
  setCrashSentinelActiveChat,
  writeCrashSentinel,
  writeRendererCrashRecord,
} from "./session-files.ts";

temporarySettings();

test("the sentinel keeps the time of the start while chats change", () => {
  writeCrashSentinel();
  // The time is set inside the write, so it is read back for the later comparison.
  const { ts } = readCrashSentinel()!;
  setCrashSentinelActiveChat(7);
  expect(readCrashSentinel()).toEqual({ ts, activeChatId: 7 });
  clearCrashSentinel();
  // Clearing a second time must not fail although the file is gone.
  clearCrashSentinel();
  expect(hasCrashSentinel()).toBe(false);
});

test.each([
  ["1700000000000", 1_700_000_000_000],
  ['{"ts":5,"activeChatId":"x"}', 5],
  ["damaged", expect.any(Number)],
])("a sentinel holding %s gets an active chat", (text, ts) => {
  // Raw text bypasses the writer: a bare number serves as the time, an invalid chat is replaced,
  // and damaged text still yields some time.
  writeFileSync(getCrashSentinelPath(), text);
  setCrashSentinelActiveChat(7);
  expect(readCrashSentinel()).toEqual({ ts, activeChatId: 7 });
});

const performance = { timestamp: 1, memoryUsageMB: 100 };

test("crashes of pages are counted until they are reported", () => {
  writeRendererCrashRecord({ reason: "oom", exitCode: 5, performance });
  // This crash brings no measurements, so those of the first remain while reason, exit code and
  // time are replaced.
  writeRendererCrashRecord({ reason: "crashed", exitCode: 11, timestamp: 99 });
  const record = { reason: "crashed", exitCode: 11, timestamp: 99, count: 2, performance };
  expect(readRendererCrashRecord()).toEqual(record);
  clearRendererCrashRecord();
  expect(existsSync(getRendererCrashRecordPath())).toBe(false);
  expect(readRendererCrashRecord()).toBeNull();
});

test.each([
  ["[]", null],
  ['"text"', null],
  ["{", null],
  ['{"count":0,"performance":{}}', { reason: "unknown", count: 1 }],
])("a record holding %s reads as %j", (text, record) => {
  writeFileSync(getRendererCrashRecordPath(), text);
  const read = readRendererCrashRecord();
  // An object with gaps is filled in: a count of 0 reads as 1, and a missing reason as "unknown".
  if (record) expect(read).toMatchObject({ ...record, timestamp: expect.any(Number) });
  else expect(read).toBeNull();
});
