/*
 * Checks which commands an installation runs, in which order, and what it returns or throws,
 * without running a package manager. A fake runner answers the probes, notes the install commands
 * and writes the file from which ignored builds are read. Tests wrap that runner to make a chosen
 * command fail. The files of each temporary app decide which package manager is picked. A few
 * tests call the parser of specs, the guard on project commands and the install error directly.
 */
import { existsSync, mkdtempSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { inProject } from "../processes/in-project.ts";
import { CommandExecutionError, type CommandRunner } from "../processes/run-command-for-output.ts";
import { executeAddDependency } from "./add-dependency.ts";
import { ExecuteAddDependencyError } from "./install-error.ts";
import { parsePackageSpec } from "./package-spec.ts";

const host = startTestHost();

// Only a full version is exact; tags and ranges such as 1.x are loose. Among the refused are
// flags, archives, aliases, repositories and shell characters.
test.each([
  ["@scope/name@1.2.3-beta.1+b5", "exact"],
  ["a@latest", "loose"],
  ["a@1.x", "loose"],
  ["a@~2.1", "loose"],
  ...[
    "@scope",
    "Name",
    "--registry=x",
    "a.tgz",
    "a@b.tgz",
    "a@",
    "a,b",
    "a@npm:b",
    "a@>1",
    "user/repo",
    "a;id",
  ].map((spec) => [spec, "refused"]),
])("the spec %s is %s", (raw, verdict) => {
  const spec = parsePackageSpec(raw);
  expect(spec ? (spec.exact ? "exact" : "loose") : "refused").toBe(verdict);
});

/** Plays pnpm 11, and notes each install command without its fixed flags. */
function fakeTools({ hasFirewall }: { hasFirewall: boolean }) {
  const commands: string[] = [];
  const run: CommandRunner = async (command, args, options) => {
    // The firewall's probe asks for --help, so a throw here makes the firewall unavailable.
    if (args.includes("--help") && !hasFirewall) throw new CommandExecutionError("offline");
    // Probes get a version and are not noted. Install commands are told apart by their cwd.
    if (args.includes("--help") || !options?.cwd) return { stdout: "11.0.0", stderr: "" };
    const folder = args.find((arg) => arg.startsWith("--dir="))?.slice("--dir=".length);
    // Drops each word that starts with "--" unless "save" follows, so --dir=/x goes, while
    // --save-exact and the short -D stay.
    commands.push([command, ...args].filter((word) => !/^--(?!save)/.test(word)).join(" "));
    writeFiles(folder ?? options.cwd, {
      "node_modules/.modules.yaml": '{"ignoredBuilds":["native@1.0.0"]}',
    });
    // The progress line must be gone from the results; the number shows which commands' outputs
    // were joined, and in what order.
    return { stdout: `Progress: resolved 1\nstep ${commands.length}`, stderr: "" };
  };
  return { commands, run };
}

/**
 * Each call adds a new app, so no two share a folder. The lock file marks it as pnpm's, and
 * "known" counts as declared although it is a dev dependency.
 */
const pnpmApp = () =>
  host.addApp({ "package.json": '{"devDependencies":{"known":"1"}}', "pnpm-lock.yaml": "" });

test("adds, pins and refreshes in this order, through the firewall", async () => {
  const { commands, run } = fakeTools({ hasFirewall: true });
  // Given out of order on purpose: "known" is declared and names no version, so it is updated
  // last. "pinned" is exact and gets a step of its own, while "ranged" and "fresh" share the
  // first.
  const packages = ["known", "pinned@1.0.0", "ranged@^2", "fresh"];
  expect(
    await executeAddDependency({ packages, appPath: pnpmApp().folder, dev: true }, run),
  ).toEqual({
    installResults:
      "step 1\nstep 2\nstep 3\n\nNote: build scripts for native were not run (Morvint Studio security policy).",
    warningMessages: [],
  });
  expect(commands).toEqual([
    "npx sfw pnpm add -D ranged@^2 fresh",
    "npx sfw pnpm add -D --save-exact pinned@1.0.0",
    "npx sfw pnpm update known",
  ]);
});

test("returns that a package could not be built, and why", async () => {
  const { run } = fakeTools({ hasFirewall: false });
  const { folder } = pnpmApp();
  const withoutCompiler: CommandRunner = async (...command) => {
    const result = await run(...command);
    // Written after the fake has run, to replace its "native" with a package whose build is
    // allowed and therefore tried.
    writeFiles(folder, {
      "node_modules/.modules.yaml": '{"ignoredBuilds":["better-sqlite3@7.4.0"]}',
    });
    // The second argument of a runner holds the words after the command. Only the rebuild fails,
    // so the add has succeeded and the call must resolve with the failure in its results.
    if (command[1].includes("rebuild"))
      throw new CommandExecutionError("exit 1", { stdout: "gyp ERR! no compiler" });
    return result;
  };
  const packages = ["better-sqlite3@7.4.0"];
  const result = await executeAddDependency({ packages, appPath: folder }, withoutCompiler);
  expect(result.installResults).toContain("building better-sqlite3 failed:\ngyp ERR! no compiler");
});

test("adds to a project of Yarn with the Yarn that wrote its lock file", async () => {
  const { commands, run } = fakeTools({ hasFirewall: false });
  // The first header is that of Yarn 1, which updates with "upgrade"; the __metadata block is that
  // of later versions, which use "up". Both rounds add to the same list of commands.
  for (const lock of ["# yarn lockfile v1\n", "\n__metadata:\n  version: 8\n"]) {
    const files = { "package.json": '{"dependencies":{"known":"1"}}', "yarn.lock": lock };
    const appPath = host.addApp(files).folder;
    await executeAddDependency({ packages: ["known", "a"], appPath }, run);
  }
  expect(commands).toEqual([
    "npx yarn add a",
    "npx yarn upgrade known",
    "npx yarn add a",
    "npx yarn up known",
  ]);
});

test("adds with npm where the project keeps its packages in git, which pnpm would replace", async () => {
  const { commands, run } = fakeTools({ hasFirewall: false });
  const { folder, git } = host.addApp({ "package.json": "{}", "node_modules/own/index.js": "" });
  // Forced, so that an ignore rule can't keep the folder out of git. Being tracked is what rules
  // pnpm out here, though the fake reports it as available.
  git("add", "--force", "node_modules");
  await executeAddDependency({ packages: ["a"], appPath: folder }, run);
  expect(commands).toEqual(["npm install a"]);
});

test("adds to a project of Bun with Bun, and says that the firewall can't help", async () => {
  // The firewall would answer, so the warning comes from the choice of Bun and not from a failed
  // probe.
  const { commands, run } = fakeTools({ hasFirewall: true });
  const appPath = host.addApp({ "package.json": "{}", "bun.lock": "{}" }).folder;
  const { warningMessages } = await executeAddDependency({ packages: ["a"], appPath }, run);
  expect(commands).toEqual([expect.stringMatching(/^(npx )?bun add a$/)]);
  expect(warningMessages).toEqual([expect.stringContaining("firewall does not know Bun")]);
});

test("installs with a warning when the firewall is unavailable", async () => {
  const { commands, run } = fakeTools({ hasFirewall: false });
  const { warningMessages } = await executeAddDependency(
    { packages: ["a"], appPath: pnpmApp().folder },
    run,
  );
  expect(warningMessages).toEqual([expect.stringContaining("npm firewall could not be installed")]);
  // No "npx sfw" in front: the install goes on without the firewall.
  expect(commands).toEqual(["pnpm add a"]);
});

test("installs anew before it adds to the packages of another pnpm", async () => {
  const { commands, run } = fakeTools({ hasFirewall: false });
  const stdout = " ERR_PNPM_UNEXPECTED_STORE  Unexpected store location";
  const runElsewhere: CommandRunner = async (...command) => {
    const result = await run(...command);
    // True only right after the first add. Once "pnpm install" is noted the list differs, so the
    // repeated add succeeds.
    if (commands.join() === "pnpm add a") throw new CommandExecutionError("exit 1", { stdout });
    return result;
  };
  await executeAddDependency({ packages: ["a"], appPath: pnpmApp().folder }, runElsewhere);
  expect(commands).toEqual(["pnpm add a", "pnpm install", "pnpm add a"]);
});

// 137 is 128 + 9, the exit code of a process ended by SIGKILL. An npm that exits with 1 has ended
// by itself and leaves no mark.
test.each([
  ["has failed by itself", 1, false],
  ["was killed", 137, true],
])("an npm that %s is noted as unfinished: %#", async (_, exitCode, isNoted) => {
  const { run } = fakeTools({ hasFirewall: false });
  // This field picks npm, although the fake's pnpm is available and the app has no lock file.
  const { folder } = host.addApp({ "package.json": '{"packageManager":"npm@10.2.0"}' });
  const fail: CommandRunner = async (...command) => {
    await run(...command);
    if (command[1][0] === "install") throw new CommandExecutionError("failed", { exitCode });
    return { stdout: "11.0.0", stderr: "" };
  };
  const adding = executeAddDependency({ packages: ["a"], appPath: folder }, fail);
  await expect(adding).rejects.toThrow("failed");
  expect(existsSync(join(folder, "node_modules/.morvint/install"))).toBe(isNoted);
});

// "a" and "a@1" are duplicates because names are compared without their versions. All three cases
// fail before a package manager is chosen.
test.each([
  [[], "{}", "At least one npm package is required"],
  [["a", "a@1"], "{}", "Duplicate npm package: a"],
  [["a"], "{", "package.json contains invalid JSON"],
])("runs nothing for %j with the manifest %s", async (packages, manifest, message) => {
  const { commands, run } = fakeTools({ hasFirewall: true });
  const appPath = host.addApp({ "package.json": manifest }).folder;
  await expect(executeAddDependency({ packages, appPath }, run)).rejects.toThrow(message);
  expect(commands).toEqual([]);
});

test("nothing of a folder of documents runs, and no code of an app in a container", async () => {
  const { commands, run } = fakeTools({ hasFirewall: false });
  const appPath = mkdtempSync(join(host.home, "documents-"));
  host.addApp({}, { type: "chat", path: "", directory: appPath });
  await expect(executeAddDependency({ packages: ["a"], appPath }, run)).rejects.toThrow(
    "Only an app can have packages",
  );
  expect(commands).toEqual([]);

  const build = { command: "npm", args: ["run", "build"], cwd: pnpmApp().folder };
  // In host mode the command comes back unchanged; in docker mode the same command is refused.
  expect(inProject(build)).toEqual(build);
  writeSettings({ runtimeMode2: "docker" });
  // Registered before the expectation, so the mode is put back even if that fails and doesn't leak
  // into later tests.
  onTestFinished(() => writeSettings({ runtimeMode2: "host" }));
  expect(() => inProject(build)).toThrow("the app's own code on this computer (npm run)");
});

// The summary is the line with the reason, not simply the first: for npm, "code E404" is passed
// over. The details lose progress, blank lines, npm's notices and the path of its log.
test.each([
  [
    "Progress: resolved 1\n ERR_PNPM_FETCH_404 GET /a\n\nThis error happened while installing a\n(This error may happen offline)\nnpm notice New version",
    "ERR_PNPM_FETCH_404 GET /a",
    "ERR_PNPM_FETCH_404 GET /a\nThis error happened while installing a\n(This error may happen offline)",
  ],
  [
    "npm error code E404\nnpm error 404 Not Found - GET /a\nnpm error 404 Note that you can install from a folder.\nnpm error A complete log of this run can be found in: /logs/1.log",
    "npm error 404 Not Found - GET /a",
    "npm error code E404\nnpm error 404 Not Found - GET /a\nnpm error 404 Note that you can install from a folder.",
  ],
])(
  "sums a failure up by the line that tells the reason %#",
  (stdout, displaySummary, displayDetails) => {
    const error = new CommandExecutionError("exit 1", { stdout });
    expect(new ExecuteAddDependencyError({ error })).toMatchObject({
      displaySummary,
      displayDetails,
    });
  },
);
