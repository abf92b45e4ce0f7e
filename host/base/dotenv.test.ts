/*
 * Checks that values in dotenv text are hidden while keys, comments and line breaks stay, and
 * which paths count as such files. The cases cover quotes, values over several lines and
 * assignments that are commented out.
 */
import { expect, test } from "vitest";
import { isDotenvPath, redactDotenvValues } from "./dotenv.ts";

test.each([
  ["LEVEL=debug  # noisy", "LEVEL=[redacted]  # noisy"],
  ["export A = 'x#y'\r\nB: two words\r\n", "export A = [redacted]\r\nB: [redacted]\r\n"],
  ['EMPTY=""\nNONE=\n\n  # note', 'EMPTY=""\nNONE=\n\n  # note'],
  [
    'KEY="one\n# two \\" \nC=three" # end\nD=4',
    "KEY=[redacted]\n[redacted]\n[redacted] # end\nD=[redacted]",
  ],
  ['OPEN="never closed\nstray secret', "OPEN=[redacted]\n[redacted]"],
  ["not an assignment=secret", "[redacted]"],
  ["A=pass#word\nB=#ff # red\nC= # none", "A=[redacted]\nB=[redacted] # red\nC= # none"],
  [
    "#A=live-key\n# export B = 'x y'\nC=1 # D=2\n# Get A= from the site.\n#E=",
    "#A=[redacted]\n# export B = [redacted]\nC=[redacted] # D=[redacted]\n# Get A= from the site.\n#E=",
  ],
])("redacts %j", (text, expected) => {
  // In "A=pass#word" the sign belongs to the value; after a space, as in "B=#ff # red", it begins
  // a comment.
  expect(redactDotenvValues(text)).toBe(expected);
});

test("recognizes dotenv files by the last segment of their path", () => {
  // Case is ignored, and so is the prefix "attachments:". In ".env/x" the last segment is "x", so
  // it fails.
  expect([".env", "a\\.ENV.local", ".envrc", "attachments:.env"].every(isDotenvPath)).toBe(true);
  expect([".environment", "a.env", ".env/x"].some(isDotenvPath)).toBe(false);
});
