/*
 * Checks how a call's JSON is reduced to a one-line subject and split into blocks for reading.
 * Inputs are serialized first, since both functions take text, and the subject found by one is fed
 * to the other as the card does.
 */
import { expect, test } from "vitest";
import { readableBlocks, subjectOfCall } from "./tool-data.ts";

// The first row shows that a known key beats an earlier property; the last, that a text of several
// lines and a number name nothing.
test.each([
  [{ content: "a", file_path: "src/a.ts" }, "src/a.ts"],
  [{ command: "git", args: ["commit", "-m", "two words"] }, "git commit -m 'two words'"],
  [{ from: "a.ts", to: "b.ts" }, "a.ts → b.ts"],
  [{ dev: true, packages: ["date-fns", "zod"] }, "date-fns zod"],
  [{ script: "first\nsecond", limit: 3 }, ""],
])("the subject of %j", (input, subject) => {
  expect(subjectOfCall(JSON.stringify(input))).toBe(subject);
  // Without its closing brace the JSON is incomplete, as when arguments are still arriving, and no
  // subject may come of it.
  expect(subjectOfCall(JSON.stringify(input).slice(0, -1))).toBe("");
});

// In the edit, file_path equals the subject and is dropped, leaving "all" as JSON. In the last row
// the path is the whole data, so it stays.
test.each([
  [
    { file_path: "a.tsx", content: "one\ntwo" },
    [{ code: "one\ntwo", language: "typescript", caption: "a.tsx" }],
  ],
  [
    { file_path: "a.ts", search: "  one\ntwo", replace: "  one\n2", all: true },
    [
      { code: "   one\n-two\n+2", language: "diff" },
      { code: '{\n  "all": true\n}', language: "json" },
    ],
  ],
  [{ command: "npm", args: ["run", "build"] }, [{ code: "npm run build", language: "shell" }]],
  [
    { exitCode: 1, stdout: "a\nb" },
    [
      { code: '{\n  "exitCode": 1\n}', language: "json" },
      { code: "a\nb", language: "text", caption: "stdout" },
    ],
  ],
  [{ file_path: "a.ts" }, [{ code: '{\n  "file_path": "a.ts"\n}', language: "json" }]],
])("%j is shown as people read it", (data, blocks) => {
  const text = JSON.stringify(data);
  expect(readableBlocks(text, subjectOfCall(text))).toEqual(blocks);
});

test("a path that stands nowhere else stays, as that of a result", () => {
  const result = JSON.stringify({ path: "/exports/report.pdf", log: "one\ntwo" });
  expect(readableBlocks(result)[0]).toMatchObject({
    code: '{\n  "path": "/exports/report.pdf"\n}',
  });
});

test("a long id keeps all its digits", () => {
  // Nineteen digits exceed what a JavaScript number holds exactly; plain JSON.parse would round
  // them.
  const id = "1234567890123456789";
  const [data, note] = readableBlocks(`{"rows": [${id}], "note": "a\\nb"}`);
  expect([data?.code, note?.code]).toEqual([`{\n  "rows": [\n    ${id}\n  ]\n}`, "a\nb"]);
  expect(readableBlocks(`[${id}]`)).toMatchObject([{ code: `[\n  ${id}\n]` }]);
  expect(subjectOfCall(`{"command": "show", "args": [${id}, ""]}`)).toBe(`show ${id} ''`);
});
