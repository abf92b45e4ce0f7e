/*
 * Checks how results of tools are turned into bounded JSON: what passes unchanged, how many bytes
 * each kind of character costs, and what is recorded when something is cut or replaced.
 */
import { expect, test } from "vitest";
import { sanitizeMcpResult, TOOL_RESULT_MAX_BYTES } from "./sanitize-mcp-result.ts";

/**
 * The record expected in a cut object or at the end of a cut list. The limit is written as a
 * number, so a change of the constant fails here.
 */
const record = (reasons: string[], omittedItems: number) => ({
  _velkrinStudioMcpTruncation: {
    truncated: true,
    reasons,
    omittedItems,
    limits: { maxBytes: 131_072 },
  },
});

test("passes a small result without a marker", () => {
  // JSON.parse makes "__proto__" a key of the object's own, while an object literal would set the
  // prototype.
  const twice = JSON.parse('{"__proto__":1}');
  // The same object twice in a row is no cycle, and a date has no keys of its own and so becomes
  // {}.
  expect(sanitizeMcpResult([twice, twice, Number.NaN, 10n, undefined, new Date()])).toMatchObject({
    serialized: '[{"__proto__":1},{"__proto__":1},null,"10n",null,{}]',
    truncated: false,
  });
});

test.each([
  ["a", 1],
  ["\n", 2],
  ["€", 3],
  ["😀", 4],
  ["\u0001", 6],
  ["\ud800", 6],
])("cuts a text of %j at %i bytes each", (char, size) => {
  // 131,072 bytes less 4,096 for the record and 2 for the quotes leave 126,974. At three bytes
  // each that is 42,324 characters.
  const kept = char.repeat(Math.floor(126_974 / size));
  const { serialized } = sanitizeMcpResult(char.repeat(200_000));
  // Compared with === inside, so that a failure does not print two texts of this length.
  expect(serialized === `${kept}\n[Morvint Studio truncated MCP result: byte-budget]`).toBe(true);
});

test("keeps the start of a long list and counts the rest", () => {
  const { value, serialized } = sanitizeMcpResult(
    Array.from({ length: 100_000 }, () => ({ é: 1 })),
  );
  const items = value as unknown[];
  // The last item is the record itself, hence the one taken off the length.
  expect(items.at(-1)).toEqual(record(["byte-budget"], 100_000 - (items.length - 1)));
  expect(Buffer.byteLength(serialized)).toBeGreaterThan(126_000);
  expect(Buffer.byteLength(serialized)).toBeLessThanOrEqual(TOOL_RESULT_MAX_BYTES);
});

test("replaces cycles, binary data and failing getters and keeps the rest", () => {
  const result = {
    self: {},
    image: new Uint8Array(1000),
    get broken() {
      throw new Error("no");
    },
    kept: 1,
  };
  // The cycle can be closed only once the object exists.
  result.self = result;
  expect(sanitizeMcpResult(result).value).toEqual({
    self: "[omitted: circular MCP result reference]",
    image: { _velkrinStudioOmittedBinary: { kind: "Uint8Array", bytes: 1000 } },
    broken: "[omitted: unreadable MCP result property]",
    kept: 1,
    ...record(["binary-content", "circular-reference", "unreadable-property"], 0),
  });
});
