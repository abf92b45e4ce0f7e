import { expect, test } from "vitest";
import { parseEnvFile, serializeEnvFile } from "./env-file.ts";

test("a file written by hand is read as its author meant it", () => {
  const text = `
# Keys
PLAIN = value # kept
  EMPTY=\r
QUOTED="a \\"b\\" c" # dropped
SINGLE='a \\"b' c
OPEN="a b
=nameless
nothing
TWICE=1
TWICE=2`;
  expect(parseEnvFile(text)).toEqual([
    { key: "PLAIN", value: "value # kept" },
    { key: "EMPTY", value: "" },
    { key: "QUOTED", value: 'a "b" c' },
    { key: "SINGLE", value: 'a \\"b' },
    { key: "OPEN", value: '"a b' },
    { key: "TWICE", value: "1" },
    { key: "TWICE", value: "2" },
  ]);
});

test.each([
  ["https://a.b/c", "KEY=https://a.b/c"],
  ["a b", 'KEY="a b"'],
  ['say "hi"', 'KEY="say \\"hi\\""'],
  ["it's", 'KEY="it\'s"'],
  ["a=b&c?#", 'KEY="a=b&c?#"'],
  ["C:\\My files\\", "KEY='C:\\My files\\'"],
  ["", "KEY="],
])("%j is written as %s and read back", (value, line) => {
  const entries = [{ key: "KEY", value }];
  expect(serializeEnvFile(entries)).toBe(line);
  expect(parseEnvFile(line)).toEqual(entries);
});
