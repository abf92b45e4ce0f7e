/*
 * Checks which OAuth scopes a server update accepts and which catalog entries parse.
 */
import { expect, test } from "vitest";
import { mcpCatalogEntrySchema, mcpContracts } from "./mcp.ts";

// Blank and null scopes pass, since the field is optional. A quote, a backslash or a doubled blank
// fails the pattern.
test.each([
  ["read write:all", true],
  ["", true],
  [null, true],
  ["read  write", false],
  [" read", false],
  ['say"', false],
  ["back\\slash", false],
  ["é", false],
])("the OAuth scope %j passes: %s", (oauthScope, passes) => {
  const result = mcpContracts.updateServer.input.safeParse({ id: 1, oauthScope });
  expect(result.error?.issues[0]?.message).toBe(
    passes ? undefined : "OAuth scope contains invalid characters",
  );
});

// The scheme is matched without regard to case, so "HTTPS:" passes. Only npx with at least one
// argument is accepted.
test.each([
  [{ transport: "http", url: "HTTPS://mcp.example/sse" }, true],
  [{ transport: "http", url: "file:///etc/passwd" }, false],
  [{ transport: "stdio", command: "npx", args: ["-y", "tool"] }, true],
  [{ transport: "stdio", command: "sh", args: ["-c", "true"] }, false],
  [{ transport: "stdio", command: "npx", args: [] }, false],
])("a catalog entry %j passes: %s", (entry, passes) => {
  const result = mcpCatalogEntrySchema.safeParse({ slug: "a-tool", name: "A tool", ...entry });
  expect(result.success).toBe(passes);
});
