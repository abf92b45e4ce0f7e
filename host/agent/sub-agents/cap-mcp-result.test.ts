/*
 * Checks that `capMcpResult` shortens each kind of oversized content, leaves a small result
 * unchanged, and drops structured content that only repeats a text.
 */
import { expect, test } from "vitest";
import { capMcpResult } from "./cap-mcp-result.ts";

/**
 * Far above the cap of 100, so one uncut copy anywhere would break the length check below.
 */
const long = "x".repeat(10_000);

test.each([
  ["a repeated text", { content: [{ type: "text", text: long }], structuredContent: { long } }],
  ["structured content alone", { content: [], structuredContent: { long } }],
  ["a picture", { content: [{ type: "image", data: long }] }],
  ["an embedded file", { content: [{ type: "resource", resource: { text: long } }] }],
])("%s is cut to the cap, and the model is told so", (_kind, result) => {
  const text = JSON.stringify(capMcpResult(result, 100));
  expect(text).toContain("omitted");
  expect(text.length).toBeLessThan(200);
});

// The link and `isError` must survive too, though the function handles neither by name.
test("a small result stays as it is", () => {
  const content = [{ type: "resource_link", uri: "file:///a" }];
  const result = { content, structuredContent: { count: 1 }, isError: true };
  expect(capMcpResult(result, 100)).toEqual(result);
});

// The last text is not JSON, so it can only match as the plain string.
test.each([
  ["as JSON", '{ "names": ["Ada"], "count": 1 }', { names: ["Ada"], count: 1 }],
  ["without the name of its member", '["Ada"]', { names: ["Ada"] }],
  ["as the only member", "Ada", { content: "Ada" }],
])("a text that stands there once more %s is sent once", (_, text, structuredContent) => {
  const content = [{ type: "text", text }];
  expect(capMcpResult({ content, structuredContent }, 100)).toEqual({ content });
});
