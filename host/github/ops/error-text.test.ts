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

test.each([
  [
    `remote: error: GH013: Repository rule violations found for refs/heads/main.
remote: - GITHUB PUSH PROTECTION
remote:     - Push cannot contain secrets
remote:       —— OpenAI API Key ————
remote:        locations:
remote:          - commit: 8728dbe67
remote:            path: src/my keys.ts:4
remote:        (?) To push, remove secret from commit(s) or follow this URL to allow the secret.
 ! [remote rejected] main -> main (push declined due to repository rule violations)
error: failed to push some refs to 'https://github.com/ann/shop.git'`,
    "a version contains a password or a key in src/my keys.ts.",
  ],
  [
    `remote: error: File public/intro.mp4 is 101.30 MB; this exceeds GitHub's file size limit of 100.00 MB
remote: error: GH001: Large files detected.
 ! [remote rejected] main -> main (pre-receive hook declined)
error: failed to push some refs to 'https://github.com/ann/shop.git'`,
    "a version contains public/intro.mp4, which is larger than 100 MB.",
  ],
  [
    `remote: error: GH007: Your push would publish a private email address.
remote: You can make your email public or disable this protection by visiting:
remote: https://github.com/settings/emails
 ! [remote rejected] main -> main (push declined due to email privacy restrictions)
error: failed to push some refs to 'https://github.com/ann/shop.git'`,
    "the versions name your private email address. Allow that in the email settings of your GitHub account.",
  ],
  [
    ` ! [remote rejected] main -> main (cannot lock ref 'refs/heads/main': is at 3c216cb but expected 85ea0f1)
error: failed to push some refs to 'https://github.com/ann/shop.git'`,
    "the branch there has commits that this app does not have.",
  ],
])("says why GitHub rejects a push %#", (output, reason) => {
  expect(sanitize(`Git push failed: ${output}`)).toBe(
    `GitHub rejected the push, because ${reason}`,
  );
});

test("keeps other texts, on one line", () => {
  expect(sanitize("Cannot merge origin/feature/login:\nno such branch\n")).toBe(
    "Cannot merge origin/feature/login: no such branch",
  );
  expect(sanitize("x".repeat(500))).toHaveLength(500);
});

test.each(["checked out", "used by worktree"])(
  "names another working tree, but not its folder: %s",
  (words) => {
    expect(sanitize(`fatal: 'main' is already ${words} at '/home/ann/shop'`)).toContain(
      "another working tree",
    );
  },
);

test("names a large file that git could not get", () => {
  const output = `Error downloading object: public/intro.mp4 (4d7a214): Smudge error
error: external filter 'git-lfs filter-process' failed
fatal: public/intro.mp4: smudge filter lfs failed`;
  expect(sanitize(output)).toContain("could not get the content of public/intro.mp4.");
});
