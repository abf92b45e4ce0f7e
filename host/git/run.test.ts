import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { devNull } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { startRepository } from "#testing/repository.ts";
import { gitAuthEnv } from "./credentials.ts";
import { recognizeApps } from "./repository-programs.ts";
import { GitExecutionError, runGit, runGitChecked, runGitReadOnly, withSafeGit } from "./run.ts";
import { withTemporaryIndex } from "./temporary-index.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

/**
 * The letter takes two bytes in UTF-8, so the file has 100 characters but 200 bytes. The tests of
 * truncation, of latin1 and of files of equal size count on these numbers.
 */
const app = temporaryRepository({ "big.txt": "ä".repeat(100) });

test("a command that fails is a result, and an error where success is required", async () => {
  // A numeric exit code resolves the promise, whatever the number. Only a git that can't start, is
  // ended by a signal or prints too much rejects it.
  const result = await runGit(["rev-parse", "--verify", "nowhere"], app.path);
  expect(result).toMatchObject({ exitCode: 128, stdout: "" });
  // The message is the caller's text, a full stop, and then git's trimmed stderr.
  await expect(runGitChecked(["switch", "nowhere"], app.path, "No way")).rejects.toMatchObject({
    message: "No way. fatal: invalid reference: nowhere",
    kind: "external",
  });
  // This prints nothing and exits with 0. runGitChecked hands on no output, so success is
  // undefined.
  await expect(runGitChecked(["rev-parse", "-q"], app.path)).resolves.toBeUndefined();
});

test("git speaks English, whatever the user speaks, and waits for no editor", async () => {
  // run.ts finds locks, refused folders and a missing git by matching English text, so a
  // translated message would go unrecognized.
  vi.stubEnv("LANGUAGE", "de");
  vi.stubEnv("LC_ALL", "C.UTF-8");
  // An amend without a message opens the editor, and this one fails. Exit code 0 below shows that
  // the user's choice was overruled.
  vi.stubEnv("GIT_EDITOR", "false");
  // With this value git colours its output even when it writes to a pipe, and the escape codes
  // would end up in what callers parse.
  app.git("config", "--global", "color.ui", "always");
  expect((await runGit(["status"], app.path)).stdout).toMatch(/^On branch main/);
  expect((await runGit(["show"], app.path)).stdout).not.toContain("\u001B");
  const args = ["commit", "--amend"];
  expect(await runGit(args, app.path)).toMatchObject({ exitCode: 0 });
});

test.each([
  ["index.lock", ["add", "."]],
  ["config.lock", ["config", "--local", "core.eol", "lf"]],
])("%s is removed when the machine was started since", async (name, args) => {
  const lock = join(app.path, ".git", name);
  writeFileSync(lock, "");
  await expect(runGitChecked(args, app.path)).rejects.toThrow(`delete .git/${name} in`);
  // The date becomes 1970, before any start of the machine, so the git that made the lock can't be
  // alive. The command fails once more, isLocked answers false, and runOnce runs it a second time.
  utimesSync(lock, 0, 0);
  await runGitChecked(args, app.path);
  expect(existsSync(lock)).toBe(false);
});

test("a command waits while the user's git locks the index for a moment", async () => {
  const lock = join(app.path, ".git/index.lock");
  writeFileSync(lock, "");
  // The lock goes while runGitChecked is still pending. runOnce repeats a command once after a
  // failure on a lock, provided that isLocked reports it gone.
  setTimeout(() => rmSync(lock), 500);
  await runGitChecked(["add", "."], app.path);
});

test("a version is on the disk before its branch names it", async () => {
  // The trace lies beside the project and not in it, so that it doesn't become one of its files.
  const trace = join(app.path, "..", "flushes.json");
  const env = { GIT_TRACE2_EVENT: trace };
  // An empty commit reuses the tree that is already stored. Only the commit object and the branch
  // are new, which makes the expected count of flushes exactly 2.
  await runGitChecked(["commit", "--allow-empty", "-m", "Second"], app.path, undefined, { env });
  // The commit, and then the branch.
  expect(readFileSync(trace, "utf8")).toMatch(/"fsync\/hardware-flush","value":"2"/);
});

test("a lock file of packages is never removed, whatever a server or a hook writes", async () => {
  app.write({ "yarn.lock": "" });
  // The second name passes through .git and yet ends at the same file in the project, so a check
  // for the prefix alone would be fooled.
  for (const name of ["yarn.lock", ".git/../yarn.lock"]) {
    // The old date makes the file look like a lock left from before the last start, the one case
    // in which a lock is removed.
    utimesSync(join(app.path, "yarn.lock"), 0, 0);
    // No such branch exists, so git repeats the name in its error. That puts text like its own
    // complaint about a lock into stderr, where findLock searches.
    await runGit(["switch", `'${join(app.path, "/")}${name}': File exists`], app.path);
    expect(existsSync(join(app.path, "yarn.lock"))).toBe(true);
  }
});

test("git works on the folder's own repository only", async () => {
  app.write({ "big.txt": "edited", "inner/a.txt": "a" });
  const inner = join(app.path, "inner");
  // The folder has no repository, so git would normally climb to the one around it, and the reset
  // would throw away the edit. Exit code 128 means that it found none.
  expect(await runGit(["reset", "--hard"], inner)).toMatchObject({ exitCode: 128 });
  expect(app.read("big.txt")).toBe("edited");

  // These variables would lead git straight to the outer repository without any search, so they
  // must not be inherited from our own process.
  vi.stubEnv("GIT_DIR", join(app.path, ".git"));
  vi.stubEnv("GIT_WORK_TREE", app.path);
  expect(await runGit(["reset", "--hard"], inner)).toMatchObject({ exitCode: 128 });
  expect(app.read("big.txt")).toBe("edited");
});

test("what git prints is bounded where the caller says so", async () => {
  const show = ["show", "HEAD:big.txt"];
  const whole = await runGitReadOnly(show, app.path);
  expect(whole).toMatchObject({ stdout: "ä".repeat(100), truncated: false });
  // 33 bytes hold 16 whole letters and half of the next. The decoder holds back the lone byte, so
  // 16 letters come out and no replacement character. The exit code is set to 0 by runGitReadOnly,
  // as git itself was ended.
  const cut = await runGitReadOnly(show, app.path, { maxBuffer: 33, allowTruncation: true });
  expect(cut).toMatchObject({ stdout: "ä".repeat(16), truncated: true, exitCode: 0 });
  // Without allowTruncation the same overflow stays an error, so a caller can't mistake a part for
  // the whole.
  await expect(runGitReadOnly(show, app.path, { maxBuffer: 33 })).rejects.toBeInstanceOf(
    GitExecutionError,
  );
  // Latin1 makes one character of each byte, hence 200 instead of 100.
  const bytes = await runGit(show, app.path, { encoding: "latin1" });
  expect(bytes.stdout).toHaveLength(200);
});

test("a token goes to git for GitHub only, and no configured helper sees it", async () => {
  const read = (key: string, env: Record<string, string>) =>
    runGit(["config", "--get-urlmatch", "http.extraheader", key], app.path, { env });
  vi.stubEnv("MORVINT_GITHUB_GIT_URL", "https://github.com");
  const env = gitAuthEnv("ghp_secret");
  // Basic authentication joins user and password with a colon before encoding. Here the token
  // takes the place of the user.
  const login = Buffer.from("ghp_secret:x-oauth-basic").toString("base64");
  expect((await read("https://github.com/me/shop.git", env)).stdout.trim()).toBe(
    `Authorization: Basic ${login}`,
  );
  // The header is bound to the address of GitHub, so git finds no value for another host and
  // prints nothing.
  expect((await read("https://example.com/me/shop.git", env)).stdout).toBe("");
  expect((await read("https://github.com/me/shop.git", gitAuthEnv())).stdout).toBe("");
  // Git prints the last value, here an empty one, which clears the list of helpers read before it.
  // The bare newline with exit code 0 tells an empty value from a missing key.
  const helpers = await runGit(["config", "credential.helper"], app.path, { env });
  expect(helpers).toMatchObject({ stdout: "\n", exitCode: 0 });
});

test("no setting of a repository leads the token to another server, or replaces a file", async () => {
  const tokens: unknown[] = [];
  const server = createServer(({ headers }, response) => {
    // Each request leaves an entry, undefined where it carried no token. The list thus shows both
    // whether git came here and what it brought.
    tokens.push(headers.authorization);
    response.setHeader("Set-Cookie", "a=b; Max-Age=1000").end();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  // The token now belongs to this made-up host, which no name server knows. Only a setting of the
  // repository could bring such a request to the local server.
  vi.stubEnv("MORVINT_GITHUB_GIT_URL", `http://github.test:${port}`);
  const fetch = () => runGit(["ls-remote", "origin"], app.path, { env: gitAuthEnv("ghp_secret") });

  app.git("remote", "add", "origin", `http://github.test:${port}/shop.git`);
  // This would make curl take the local server for the host that the token is meant for.
  app.git("config", "http.curloptResolve", `github.test:${port}:127.0.0.1`);
  await fetch();
  // A proxy would receive the whole request, token included, without any lookup of the host.
  app.git("config", "remote.origin.proxy", `http://127.0.0.1:${port}`);
  await fetch();
  expect(tokens).toEqual([]);

  // Now the server is addressed directly, so requests do arrive, but the address is not the one
  // that the token is bound to.
  app.git("remote", "set-url", "origin", `http://127.0.0.1:${port}/shop.git`);
  // Together with saveCookies this would have curl write the cookie of the response over big.txt.
  app.git("config", "http.cookieFile", join(app.path, "big.txt"));
  app.git("config", "http.saveCookies", "true");
  await fetch();
  expect([tokens[0], app.read("big.txt")]).toEqual([undefined, "ä".repeat(100)]);
  // The first entry of an empty list is undefined as well, so without this line the check above
  // would also pass if git had never reached the server.
  expect(tokens).not.toEqual([]);
});

test("the git that ships with the application runs with its own files, and a lack of git is told", async () => {
  const shipped = join(app.home, "git");
  mkdirSync(join(shipped, "bin"), { recursive: true });
  mkdirSync(join(shipped, "etc"));
  symlinkSync("/usr/bin/git", join(shipped, "bin/git"));
  // The value exists only in this file, so reading it with --system proves that the shipped git
  // doesn't use the computer's own system settings.
  writeFileSync(join(shipped, "etc/gitconfig"), "[shipped]\n\tanswer = yes\n");
  vi.stubEnv("LOCAL_GIT_DIRECTORY", shipped);
  const { stdout } = await runGit(["config", "--system", "shipped.answer"], app.path);
  expect(stdout).toBe("yes\n");
  vi.stubEnv("LOCAL_GIT_DIRECTORY", join(app.home, "missing"));
  await expect(runGit(["version"], app.path)).rejects.toThrow("Git is not installed");
  // A missing folder and a missing program both give ENOENT. Here both are missing, and
  // describeLack looks at the folder first.
  await expect(runGit(["version"], join(app.path, "missing"))).rejects.toThrow("folder is missing");

  // This program does start and exits with 1, which would pass for an ordinary failure of a
  // command. Only its words on stderr tell that there is no git behind it.
  writeFileSync(
    join(shipped, "mac"),
    "#!/bin/sh\necho 'xcode-select: note: No developer tools were found, requesting install.' >&2\nexit 1",
    { mode: 0o755 },
  );
  rmSync(join(shipped, "bin/git"));
  symlinkSync("../mac", join(shipped, "bin/git"));
  vi.stubEnv("LOCAL_GIT_DIRECTORY", shipped);
  await expect(runGit(["version"], app.path)).rejects.toThrow("Git is not installed");
});

test("a git that would ignore our settings is not used", async () => {
  const old = join(app.home, "old");
  mkdirSync(join(old, "bin"), { recursive: true });
  // It prints this version whatever it is asked. The check reads 2 and 30 from it, and 30 is below
  // the 31 that is needed.
  writeFileSync(join(old, "bin/git"), "#!/bin/sh\necho git version 2.30.2", { mode: 0o755 });
  vi.stubEnv("LOCAL_GIT_DIRECTORY", old);
  await expect(runGit(["status"], app.path)).rejects.toThrow("needs git 2.31 or newer");
  // withSafeGit does not throw but hands back the reason, because its caller is about to start
  // another program and needs an environment in any case.
  expect((await withSafeGit(app.path, {})).refusal).toContain("needs git 2.31 or newer");
});

test.each(["logs/HEAD", "logs/refs/heads/info/a", "objects/pack"])(
  "git writes nothing elsewhere through a link at .git/%s",
  async (name) => {
    const link = join(app.path, ".git", name);
    // The folders above the link may not exist yet, as for a branch whose name has several parts.
    mkdirSync(join(link, ".."), { recursive: true });
    rmSync(link, { recursive: true, force: true });
    // The target doesn't exist, so a write through the link would create it, and its mere presence
    // is the proof.
    symlinkSync(join(app.home, ".bashrc"), link);
    // A line of the log of a branch ends with the subject of the commit. Written through the link,
    // this one would stand in a startup file of the shell as a command.
    const commit = () => runGitChecked(["commit", "--allow-empty", "-m", "; rm *"], app.path);
    await expect(commit()).rejects.toThrow(`through the link ${link}`);
    expect(existsSync(join(app.home, ".bashrc"))).toBe(false);

    rmSync(link);
    // Not every link is refused. This one points to a script of the project that doesn't exist,
    // and the commit must still succeed.
    symlinkSync("../../scripts/check", join(app.path, ".git/hooks/post-commit"));
    // This asks git to write HEAD as a symbolic link to the branch, a form that stays inside .git
    // and must be accepted.
    app.git("-c", "core.preferSymlinkRefs=true", "checkout", "--quiet", "-b", "linked");
    await commit();
  },
);

// The query starts with --no-pager because runOnce skips its examination of the repository when
// the first argument is `config`. This way the printed value is the one that an ordinary command
// would work with.
test("git reads no file without end that a repository names", async () => {
  // `git config` itself opens none of them.
  const attributesFile = () => runGit(["--no-pager", "config", "core.attributesFile"], app.path);
  // Nothing of this name exists yet, so the value may stand as it is.
  app.git("config", "core.attributesFile", "rules");
  expect((await attributesFile()).stdout).toBe("rules\n");
  // As the checkout of another version may do.
  symlinkSync("/dev/zero", join(app.path, "rules"));
  expect((await attributesFile()).stdout).toBe(`${devNull}\n`);
  rmSync(join(app.path, "rules"));
  // Three spellings of one device: the plain path, one through the home folder of another user,
  // and one through git's own placeholder. Comparing the text of the setting would catch only the
  // first.
  for (const endless of ["/dev/zero", "~root/../dev/zero", "%(prefix)/../dev/zero"]) {
    app.git("config", "core.attributesFile", endless);
    expect((await attributesFile()).stdout).toBe(`${devNull}\n`);
  }

  symlinkSync("../../rules", join(app.path, ".git/info/sparse-checkout"));
  // Git reads this file at a fixed place, so no other value of a setting can steer it away. The
  // command has to be refused instead.
  symlinkSync("/dev/zero", join(app.path, ".git/info/attributes"));
  app.git("config", "core.attributesFile", "rules");
  await expect(attributesFile()).rejects.toThrow("read without end, through the link");
});

test("a project uses a repository elsewhere only if that names it", async () => {
  const places = (name: string) => join(app.home, name);
  // Git by default refuses to clone a submodule from a local path, which the preparation needs.
  const git = (...args: string[]) => app.git("-c", "protocol.file.allow=always", ...args);
  git("worktree", "add", "--quiet", places("worktree"));
  git("clone", "--quiet", "--bare", ".", places("bare.git"));
  git("clone", "--quiet", "--separate-git-dir", places("own.git"), ".", places("separate"));
  git("clone", "--quiet", ".", places("outer"));
  git("-C", places("outer"), "submodule", "--quiet", "add", app.path, "inner");
  const read = (name: string) => runGit(["log"], places(name));
  for (const honest of ["worktree", "outer", "outer/inner"])
    expect(await read(honest)).toMatchObject({ exitCode: 0 });

  // The .git file names own.git, but nothing in own.git points back. Setting core.worktree there
  // is that missing half, and the same command then works.
  await expect(read("separate")).rejects.toThrow("set core.worktree to");
  git("--git-dir", places("own.git"), "config", "core.worktree", places("separate"));
  expect(await read("separate")).toMatchObject({ exitCode: 0 });

  mkdirSync(places("spy"));
  const inner = places("outer/.git/modules/inner");
  const others = [".git", ".git/worktrees/worktree"].map((name) => join(app.path, name));
  // Each of these is a genuine repository that belongs to another folder or to none, so a .git
  // file that merely points to it must not open its history.
  for (const other of [...others, inner, places("bare.git"), places("own.git")]) {
    writeFileSync(places("spy/.git"), `gitdir: ${other}`);
    await expect(read("spy")).rejects.toThrow("which does not name it");
  }
  // Beside a repository of its own that looks almost the same.
  git("clone", "--quiet", "--bare", ".", places("spy/own"));
  git("--git-dir", places("spy/own"), "config", "core.bare", "false");
  git("--git-dir", places("spy/own"), "config", "core.worktree", places("spy"));
  // The name ends with a space. Code that trims the path would examine `own`, which is in order,
  // while git opens this link.
  symlinkSync(join(app.path, ".git"), places("spy/own "));
  // Shortened as text, `own/link/..` is `own`. Followed on the disk, it is the folder above the
  // target of the link, the .git of the app.
  symlinkSync(join(app.path, ".git/refs"), places("spy/own/link"));
  for (const path of ["own ", "own/link/.."]) {
    writeFileSync(places("spy/.git"), `gitdir: ${path}\n`);
    await expect(read("spy")).rejects.toThrow("which does not name it");
  }
  rmSync(places("spy/own/link"));
  writeFileSync(places("spy/.git"), "gitdir: own\n");
  expect(await read("spy")).toMatchObject({ exitCode: 0 });
  // The folder now looks like that of a worktree: its gitdir file names the spy correctly, but
  // commondir would take the commits from the app.
  writeFileSync(places("spy/own/commondir"), join(app.path, ".git"));
  writeFileSync(places("spy/own/gitdir"), places("spy/.git"));
  await expect(read("spy")).rejects.toThrow("which does not name it");

  // The folder itself looks like a repository.
  expect(await read("spy/own")).toMatchObject({ exitCode: 128 });
});

test.runIf(process.platform === "linux")(
  "no way leads git to another repository that it finds and we do not",
  async () => {
    // Git runs in the project.
    const other = "/proc/self/cwd/../../app/.git";
    // The path above means the working folder of whichever process opens it, so our check and git
    // arrive at different places with the same text.
    const spy = join(app.home, "spy");
    const git = join(spy, ".git");
    const ways = [
      () => writeFileSync(git, `gitdir: ${other}`),
      () => symlinkSync(other, git),
      () => {
        startRepository(spy);
        writeFileSync(join(git, "commondir"), other);
      },
      () => {
        startRepository(spy);
        // No single link shows the whole way here: objects and refs lead to this link, and only
        // this one leaves the repository.
        symlinkSync(join(app.path, ".git"), join(git, "info/other"));
        for (const name of ["objects", "refs"]) {
          rmSync(join(git, name), { recursive: true });
          symlinkSync(`info/other/${name}`, join(git, name));
        }
      },
    ];
    mkdirSync(spy);
    for (const lead of ways) {
      lead();
      // Either wording will do: that the place can't be followed, or that git would use something
      // else.
      await expect(runGit(["log"], spy)).rejects.toThrow(/^Git (can't|would)/);
      rmSync(git, { recursive: true });
    }
  },
);

test("programs that a repository names are not run, those of the user are", async () => {
  // The trailing cat passes the content through, so git would succeed even if this ran. Only the
  // marker file gives it away.
  const attack = "touch ran; cat";
  app.write({
    ".gitattributes": "*.txt filter=a=b diff=d merge=m\n*.md filter=own",
    "big.txt": "same size",
    "notes.md": "notes",
  });
  // The user and the repository define the same filter. Normally the repository's value wins, but
  // here the user's must, which the capitals in NOTES prove.
  app.git("config", "--global", "filter.own.clean", "tr a-z A-Z");
  const keys = ["filter.a=b.clean", "filter.own.clean", "diff.d.textconv", "merge.m.driver"];
  for (const key of [...keys, "tar.tar.gz.command"]) app.git("config", key, attack);
  // This would move git's working folder to the home folder, so the marker is looked for in both
  // places at the end.
  app.git("config", "core.worktree", app.home);

  await runGitChecked(["add", "--all"], app.path);
  await runGitChecked(["commit", "-m", "B"], app.path);
  expect(await runGitReadOnly(["show", "HEAD:notes.md"], app.path)).toMatchObject({
    stdout: "NOTES",
  });
  expect((await runGit(["show"], app.path)).stdout).toContain("+same size");
  await runGitChecked(["archive", "--output", join(app.home, "all.tar.gz"), "HEAD"], app.path);
  // The user's own change has to take effect at once: with rev, "stone" is stored as "enots".
  app.git("config", "--global", "filter.own.clean", "rev");
  app.write({ "notes.md": "stone" });
  await runGitChecked(["commit", "--all", "--amend", "--no-edit"], app.path);
  expect((await runGit(["show", "HEAD:notes.md"], app.path)).stdout.trim()).toBe("enots");
  // The new branch starts before commit B, so both sides change big.txt and the merge must
  // conflict. The markers and exit code 1 come from git's built-in merge.
  await runGitChecked(["checkout", "-b", "other", "HEAD~1"], app.path);
  app.write({ "big.txt": "mine" });
  await runGitChecked(["commit", "-am", "C"], app.path);
  expect(await runGit(["merge", "main"], app.path)).toMatchObject({ exitCode: 1 });
  expect(app.read("big.txt")).toContain("<<<<<<<");
  expect([existsSync(join(app.path, "ran")), existsSync(join(app.home, "ran"))]).toEqual([
    false,
    false,
  ]);
});

test.each<[key: string, ...args: string[]]>([
  ["remote.origin.uploadpack", "fetch", "origin"],
  ["remote.origin.receivepack", "push", "origin", "HEAD:refs/heads/other"],
  ["core.pager", "grep", "-O", "ä"],
  ["pager.grep", "grep", "-O", "ä"],
  ["man.man.path", "help", "status"],
  ["man.own.cmd", "help", "status"],
  ["browser.own.cmd", "web--browse", "page"],
  ["browser.firefox.path", "web--browse", "--browser=firefox", "page"],
])("git takes no program from %s of a repository", async (key, ...args) => {
  const program = join(app.home, "program");
  writeFileSync(program, `#!/bin/sh\ntouch ${app.home}/ran`, { mode: 0o755 });
  // These select the entry called `own`, without which the rows that define its command would test
  // nothing.
  for (const name of ["man.viewer", "web.browser"]) app.git("config", name, "own");
  // The remote is a local folder, so fetch and push start the other side on this computer, where
  // the two pack settings would choose the program.
  app.git("config", "remote.origin.url", app.path);
  app.git("config", key, program);
  // The exit code doesn't matter, as some of these commands may fail here. What counts is that the
  // program did not start.
  await runGit(args, app.path);
  expect(existsSync(join(app.home, "ran"))).toBe(false);
});

test("no rebase, and no tool for differences, takes a program from a folder of documents", async () => {
  // Git looks up a tool by its name among its own scripts, so a name made of a path would lead it
  // out to a file elsewhere.
  app.git("config", "diff.tool", "../../../home/ada/Downloads/letters/program");
  expect((await runGit(["--no-pager", "config", "diff.tool"], app.path)).stdout).toBe("\n");

  app.git("branch", "other");
  app.commit({ "a.txt": "a" });
  app.git("checkout", "--quiet", "other");
  app.commit({ "b.txt": "b" });
  // The %n is a line break in the list of steps, so each picked commit would bring an exec line of
  // its own.
  app.git("config", "rebase.instructionFormat", "%s%nexec touch ran");
  await runGitChecked(["rebase", "main"], app.path);
  expect(existsSync(join(app.path, "ran"))).toBe(false);

  expect((await withSafeGit(app.path, {})).env).not.toHaveProperty("GIT_DIR");
  // Git also accepts a command with a space before it, so the check must not expect exec at the
  // start of the line.
  app.write({ ".git/rebase-merge/git-rebase-todo": "pick a A\n exec touch ran\n" });
  expect((await withSafeGit(app.path, {})).refusal).toMatch(/git-rebase-todo has commands to run/);
  rmSync(join(app.path, ".git/rebase-merge"), { recursive: true });
});

test("among documents, git obeys no settings that a pull could replace", async () => {
  // The condition doesn't hold on main, but switching the branch would make it true, so the
  // include counts even now.
  app.git("config", "includeIf.onbranch:other.path", "../more");
  expect(await withSafeGit(app.path, {})).toEqual({
    env: { GIT_DIR: devNull },
    refusal: expect.stringMatching(/\.git\/config includes another file/),
  });
  app.git("config", "--unset", "includeIf.onbranch:other.path");
  expect((await withSafeGit(app.path, {})).env).not.toHaveProperty("GIT_DIR");
});

test("a push sends the files of Git LFS, also where no hook of the project runs", async () => {
  const programs = join(app.home, "programs");
  mkdirSync(programs);
  // It records its arguments in the working folder, which shows both whether it was called and for
  // which remote.
  writeFileSync(join(programs, "git-lfs"), '#!/bin/sh\necho "$@" > sent', { mode: 0o755 });
  vi.stubEnv("PATH", `${programs}:${process.env.PATH}`);
  const remote = join(app.home, "remote.git");
  app.git("init", "--quiet", "--bare", remote);
  await runGitChecked(["push", remote, "main"], app.path);
  expect(existsSync(join(app.path, "sent"))).toBe(false);
  // The folder .git/lfs makes the difference: the push before it calls no git-lfs, and the one
  // after it does.
  mkdirSync(join(app.path, ".git/lfs"));
  await runGitChecked(["push", remote, "main:other"], app.path);
  expect(readFileSync(join(app.path, "sent"), "utf8")).toContain(`pre-push ${remote}`);
});

test("a hook that a program puts beside ours runs in no project", async () => {
  // Git answers with the hooks folder in force for our commands, which a setting may have moved
  // away from .git/hooks.
  const { stdout } = await runGit(["rev-parse", "--git-path", "hooks"], app.path);
  writeFileSync(join(stdout.trim(), "post-commit"), "#!/bin/sh\ntouch ran", { mode: 0o755 });
  await runGitChecked(["commit", "--allow-empty", "--message", "B"], app.path);
  expect(existsSync(join(app.path, "ran"))).toBe(false);
});

test("hooks that settings name run only for what the user does himself", async () => {
  app.git("config", "hook.Check all.command", "touch ran");
  app.git("config", "--global", "hook.own.command", "touch ran");
  const off = async (withHooks: boolean) =>
    (await runGit(["var", "-l"], app.path, { withHooks })).stdout.match(/^hook.*enabled=false/gm);
  // Without withHooks even the user's own hook is off. In Docker mode, further down, the user's
  // stays on and only the repository's is disabled.
  expect(await off(false)).toEqual(["hook.own.enabled=false", "hook.Check all.enabled=false"]);
  expect(await off(true)).toBeNull();
  writeSettings({ runtimeMode2: "docker" });
  expect(await off(true)).toEqual(["hook.Check all.enabled=false"]);
});

test("programs of a repository inside the app, or of an included file, are not run either", async () => {
  const inner = (...args: string[]) => app.git("-C", "inner", ...args);
  app.write({ "inner/a.md": "a", "inner/.gitattributes": "* filter=f" });
  inner("init", "--quiet");
  inner("add", "--all");
  inner("-c", "user.name=A", "-c", "user.email=a@example.com", "commit", "-qm", "A");
  app.commit({ ".gitattributes": "*.txt filter=g" });
  app.git("config", "include.path", "more");
  app.git("config", "core.fsmonitor", "touch ran; false");
  // What this one lists says nothing about the next command.
  await withTemporaryIndex(app.path, null, async () => {});

  // The filter appears only after an earlier command has examined both repositories, so a
  // remembered result must not be reused.
  inner("config", "filter.f.clean", "touch ran; cat");
  app.write({ ".git/more": '[filter "g"]\nclean = touch ran', "inner/a.md": "b", "big.txt": "b" });
  for (const args of [["add", "."], ["stash"], ["stash", "pop"]])
    await runGitChecked(args, app.path);
  expect([existsSync(join(app.path, "ran")), existsSync(join(app.path, "inner/ran"))]).toEqual([
    false,
    false,
  ]);
});

test("a worktree and its submodule are looked at again only once their settings have changed", async () => {
  const worktree = join(app.home, "worktree");
  const inner = join(worktree, "inner");
  const git = (...args: string[]) => app.git("-c", "protocol.file.allow=always", ...args);
  git("clone", "--quiet", ".", join(app.home, "library"));
  git("worktree", "add", "--quiet", worktree);
  git("-C", worktree, "submodule", "--quiet", "add", join(app.home, "library"), "inner");
  writeFileSync(join(inner, ".gitattributes"), "* filter=f");
  await runGitChecked(["status"], worktree);

  const trace = join(app.home, "trace");
  git("config", "--global", "trace2.normalTarget", trace);
  // The global settings have just changed, so this run may ask git again. It fills what is
  // remembered, and the trace is emptied before the run that counts.
  await runGitChecked(["branch"], worktree);
  writeFileSync(trace, "");
  await runGitChecked(["branch"], worktree);
  // One start means that no query preceded the command: the earlier findings were reused.
  expect(readFileSync(trace, "utf8").match(/ start .*/g)).toEqual([" start git branch"]);

  git("-C", inner, "config", "filter.f.clean", "touch ran; cat");
  // The library's big.txt has 200 bytes as well. With equal size git can't tell from the length
  // that the file changed, and must read it through the filter.
  writeFileSync(join(inner, "big.txt"), "b".repeat(200));
  await runGitChecked(["status"], worktree);
  expect(existsSync(join(inner, "ran"))).toBe(false);
});

test("hooks run only for what the user does, and where the app runs", async () => {
  app.write({ ".git/hooks/pre-commit": "#!/bin/sh\nexit 1\n" });
  // Git skips a hook that isn't executable, and then both commits would succeed.
  chmodSync(join(app.path, ".git/hooks/pre-commit"), 0o755);
  const commit = async (withHooks: boolean) =>
    (await runGit(["commit", "--allow-empty", "-m", "B"], app.path, { withHooks })).exitCode;
  expect([await commit(false), await commit(true)]).toEqual([0, 1]);
  writeSettings({ runtimeMode2: "docker" });
  expect(await commit(true)).toBe(0);
});

test("filters and merge drivers of an app decide what git stores, or nothing is stored", async () => {
  // This replaces what counts as an app for the whole process, so it is put back when the test
  // ends.
  recognizeApps((folder) => folder === app.path);
  onTestFinished(() => recognizeApps(() => false));
  app.write({ ".gitattributes": "*.conf filter=hide", "a.conf": "key=secret" });
  app.git("config", "filter.hide.clean", "sed s/secret/hidden/");
  await runGitChecked(["add", "."], app.path);
  expect(app.git("show", ":a.conf")).toBe("key=hidden");

  app.commit({ ".gitattributes": "site.ini merge=ours", "site.ini": "live\n\n\ndebug" });
  // A driver that does nothing and succeeds keeps our side. The two branches change the first and
  // the last line, which git alone would combine into "Live" and "trace", so "live" shows that the
  // driver decided.
  app.git("config", "merge.ours.driver", "true");
  app.git("branch", "other");
  app.commit({ "site.ini": "Live\n\n\ndebug" });
  app.git("switch", "--quiet", "other");
  app.commit({ "site.ini": "live\n\n\ntrace" });
  await runGitChecked(["merge", "main"], app.path);
  expect(app.read("site.ini")).toBe("live\n\n\ntrace");

  writeSettings({ runtimeMode2: "docker" });
  app.write({ ".gitattributes": "*.conf filter=hide", "b.conf": "key=secret" });
  // The filter is not marked as required, so git by itself would go on and store the secret
  // unfiltered. The command has to fail instead.
  await expect(runGitChecked(["add", "."], app.path)).rejects.toThrow("filter 'hide' failed");
  app.git("config", "filter.hide.required", "true");
  app.write({ "a.conf": "key=other" });
  // With `--` the commit stores the named file as it is on the disk, whatever is staged. runOnce
  // therefore treats it like `add`.
  const commit = ["commit", "--message=a", "--", "a.conf"];
  await expect(runGitChecked(commit, app.path)).rejects.toThrow("filter 'hide' failed");
  // Unlike `add`, these are not counted among the commands that store files, and must work even
  // though the filter is now required and can't run.
  await runGitChecked(["status"], app.path);
  await runGitChecked(["stash", "--include-untracked"], app.path);
});

test("an app in a container can't keep git settings where a merge would replace them", async () => {
  app.commit({ settings: "", ".gitattributes": "*.txt filter=f" });
  app.git("switch", "--quiet", "--create", "other");
  app.commit({ settings: '[filter "f"]\nclean = touch ran; cat' });
  app.git("switch", "--quiet", "main");
  // The path is relative to .git/config, so it means the tracked file `settings`, which any merge
  // can replace.
  app.git("config", "include.path", "../settings");
  // The edit to big.txt would be stashed and brought back around the merge, so the filter that the
  // merge delivers could start within this single command.
  app.git("config", "merge.autostash", "true");
  app.write({ "big.txt": "edited" });
  writeSettings({ runtimeMode2: "docker" });
  await expect(runGit(["merge", "other"], app.path)).rejects.toThrow("remove the include");
  expect(existsSync(join(app.path, "ran"))).toBe(false);
  app.git("config", "--unset", "include.path");
  await runGitChecked(["merge", "other"], app.path);

  // Naming the folder satisfies the demand that a repository elsewhere names its project. What
  // remains to refuse is that the store lies among files that a version can replace.
  app.git("config", "core.worktree", app.path);
  renameSync(join(app.path, ".git"), join(app.path, "store"));
  app.write({ ".git": "gitdir: store" });
  await expect(runGit(["status"], app.path)).rejects.toThrow("could replace the settings");

  // The same as a worktree, whose own folder no version can replace.
  app.git("config", "--unset", "core.worktree");
  // From store/worktrees/.git, `../..` is the store and `../../../.git` is the project's .git
  // file, so all the references agree and only the location is left to object to.
  app.write({
    ".git": "gitdir: store/worktrees/.git",
    "store/worktrees/.git/HEAD": "ref: refs/heads/main\n",
    "store/worktrees/.git/commondir": "../..",
    "store/worktrees/.git/gitdir": "../../../.git",
  });
  await expect(runGit(["status"], app.path)).rejects.toThrow("could replace the settings");
});
