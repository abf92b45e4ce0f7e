import { expect, test } from "vitest";
import { sanitizeGitHubOpError } from "./error-text.ts";

const sanitize = (text: string) => sanitizeGitHubOpError(new Error(text), "fallback");

test.each([
  "",
  "x".repeat(501),
  "To HTTPS://github.com/ann/shop",
  "from git@github.com:ann/shop",
  "in '/home/ann'",
  "in C:\\Users\\ann",
  "with ghp_abc123",
  "with github_pat_abc",
  "Authorization : Basic abc",
])("hides unsafe text %#", (text) => {
  expect(sanitize(text)).toBe("fallback");
});

test("keeps other texts, on one line", () => {
  expect(sanitize("Cannot merge origin/feature/login:\nno such branch\n")).toBe(
    "Cannot merge origin/feature/login: no such branch",
  );
  expect(sanitize("x".repeat(500))).toHaveLength(500);
});
