/*
 * Checks how the plugin form turns typed text into the input for creating a server, and which URLs
 * it rejects.
 */
import { expect, test } from "vitest";
import { createInputOf, emptyPluginForm, findFormProblem } from "./plugin-form.ts";

// "[1]" is valid JSON but no list of strings, so it gives null, while "[a b" is not JSON and is
// split into words. An unclosed quote, or one inside a word, stays as typed.
test.each([
  [" ", null],
  ["a  b c", ["a", "b", "c"]],
  ['["a b", "c"]', ["a b", "c"]],
  ["[1]", null],
  ["[a b", ["[a", "b"]],
  [`--at="/my files" a="b`, ["--at=/my files", 'a="b']],
  [`"/my files/a.js" --at 'b c' d"e {"f":1}`, ["/my files/a.js", "--at", "b c", 'd"e', '{"f":1}']],
])("the arguments %j are %j", (args, expected) => {
  expect(createInputOf({ ...emptyPluginForm, args }, 1).args).toEqual(expected);
});

// Only a plain first word is split off as the program; a path with blanks stays whole.
test.each([
  [" npx -y files ", "/a b", { command: "npx", args: ["-y", "files", "/a", "b"] }],
  [
    "C:\\Program Files\\node.exe",
    "a.js",
    { command: "C:\\Program Files\\node.exe", args: ["a.js"] },
  ],
  ["/opt/my tools/run", "", { command: "/opt/my tools/run", args: null }],
])("the command %j with the arguments %j is %j", (command, args, program) => {
  expect(createInputOf({ ...emptyPluginForm, command, args }, 1)).toMatchObject(program);
});

// "localhost:3000" does parse as a URL, with "localhost:" as its protocol, so it fails the later
// check.
test.each([
  ["", "URL is required for HTTP MCP servers."],
  [" docs ", 'Invalid URL: "docs"'],
  ["localhost:3000", "URL must use http:// or https://"],
  ["https://example.com/mcp", null],
])("the URL %j has the problem %j", (url, problem) => {
  expect(findFormProblem({ ...emptyPluginForm, transport: "http", url })?.toString() ?? null).toBe(
    problem,
  );
});

test("a secret in a hidden field is not sent", () => {
  // The empty form uses stdio with useOAuth on, so the transport alone must keep the secret out.
  const form = { ...emptyPluginForm, clientSecret: "secret" };
  expect(createInputOf(form, 1)).not.toHaveProperty("oauthClientSecret");
  expect(createInputOf({ ...form, transport: "http", useOAuth: false }, 1)).not.toHaveProperty(
    "oauthClientSecret",
  );
});
