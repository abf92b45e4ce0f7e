/*
 * Checks the size of attachments as read from their base64 data URLs, first for one URL and then
 * for all the files of a turn. The files are made of repeated letters, since only their length and
 * form count.
 */
import { describe, expect, test } from "vitest";
import { inspectBase64DataUrl, validateAttachmentLimits } from "./attachment-limits.ts";

const mebibyte = 1024 * 1024;
/**
 * Makes a URL that decodes to exactly this many bytes: for 1 byte the padding is 2, which gives
 * "AA==".
 */
const dataUrl = (bytes: number): string => {
  const padding = (3 - (bytes % 3)) % 3;
  return `data:;base64,${"A".repeat(Math.ceil(bytes / 3) * 4 - padding)}${"=".repeat(padding)}`;
};

// The last two rows differ by one letter: "data:" and 1019 letters are 1024 characters before
// ";base64,", and one more is refused.
test.each([
  ["data:;base64,", 0],
  ["data:text/plain;base64,QUJD", 3],
  ["data:text/plain;base64,QUI=", 2],
  ["data:text/plain;base64,QQ==", 1],
  ["data:text/plain;base64,QUJDR", undefined],
  ["data:text/plain;base64,Q===", undefined],
  ["data:text/plain;base64,Q=JD", undefined],
  ["data:text/plain;base64,QU D", undefined],
  ["data:text/plain;base64", undefined],
  ["data:text/plain,QUJD", undefined],
  ["data:a,b;base64,QUJD", undefined],
  ["DATA:;base64,QUJD", undefined],
  [`data:${"a".repeat(1019)};base64,QUJD`, 3],
  [`data:${"a".repeat(1020)};base64,QUJD`, undefined],
])("%.40s holds %s bytes", (url, bytes) => {
  const inspection = inspectBase64DataUrl(url);
  expect(inspection.ok ? inspection.decodedBytes : undefined).toBe(bytes);
  if (inspection.ok) expect(url.slice(0, inspection.payloadStart)).toMatch(/;base64,$/);
});

describe("the attachments of a turn", () => {
  const file = (bytes: number, name = "a.png") => ({ name, data: dataUrl(bytes) });

  test("may reach every limit", () => {
    const files = [file(10 * mebibyte), file(10 * mebibyte), file(5 * mebibyte)];
    expect(validateAttachmentLimits(files)).toEqual({ ok: true, totalBytes: 25 * mebibyte });
  });

  // The order of the checks shows in the rows: eleven files are too many before anyone looks at
  // their empty data. 10 MiB take 13,981,016 characters in base64, and the longest header accepted
  // above has 1032, so 13,982,049 is one more than a permitted file can have. That is refused by
  // length alone, and the message names no size.
  test.each([
    [
      Array.from({ length: 11 }, () => ({ name: "a", data: "" })),
      "too-many-files",
      "You can attach up to 10 files at a time.",
    ],
    [
      [file(10 * mebibyte + 1, " a.png ")],
      "file-too-large",
      '"a.png" is 10.0 MiB. Each attachment must be 10 MiB or smaller.',
    ],
    [
      [{ name: "a.png", data: "x".repeat(13_982_049) }],
      "file-too-large",
      '"a.png" exceeds the 10 MiB attachment limit.',
    ],
    [
      [{ name: "  ", data: "data:text/plain,hello" }],
      "invalid-data-url",
      '"Unnamed attachment" is not a valid base64 attachment.',
    ],
    [
      [file(9 * mebibyte), file(9 * mebibyte), file(9 * mebibyte)],
      "total-too-large",
      "Attachments total 27 MiB. The combined limit is 25 MiB.",
    ],
  ])("are refused by the first limit they break (%#)", (files, code, message) => {
    expect(validateAttachmentLimits(files)).toEqual({ ok: false, code, message });
  });
});
