import { spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer, get } from "node:http";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { eq } from "drizzle-orm";
import { expect, onTestFinished, test, vi } from "vitest";
import { agentContracts } from "#bridge/contracts/agent.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { miscContracts, miscEvents } from "#bridge/contracts/misc.ts";
import type { UserInputRequest } from "#bridge/contracts/user-input.ts";
import { appendAppLog, getAppLogs } from "#host/runner/servers/app-logs.ts";
import { getProxyPort } from "#host/runner/servers/ports.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import { isExitMessage } from "#host/runner/servers/stop.ts";
import { readPrintedMask } from "#host/apps/env-file.ts";
import { appOperationCoordinator, claimsOfUnknownWork } from "#host/apps/operation-coordinator.ts";
import { apps, db } from "#host/core/database/index.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { commitFirst, startRepository } from "#testing/repository.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NpmRegistry } from "#testing/services/npm-registry.ts";
import { startTestTurn } from "../../test-support/test-turn.ts";

serveForTests(new NpmRegistry({ "tide-tables": ["1.2.0"] }));
const host = startTestHost();

const shell = (script: string, more = {}) => ({ command: "sh", args: ["-c", script], ...more });
type AgentConsent = Extract<UserInputRequest, { kind: "agent-consent" }>;
const answer = (decision: "accept-once" | "accept-always" | "decline") =>
  ({ kind: "agent-consent", decision }) as const;
const trustCommands = () => writeSettings({ agentToolConsents: { execute_command: "always" } });

test("a command runs after the user's yes, and holds nothing while it waits for it", async () => {
  const app = host.addApp();
  const turn = startTestTurn(host, app);
  const result = turn.call(
    "execute_command",
    shell("echo; echo ' M a.ts'; pwd; printf '10%%\\r99%%\\roops\\n' >&2; exit 3", {
      timeout_seconds: 5000,
    }),
  );
  await vi.waitUntil(() => turn.requests().length > 0);
  await appOperationCoordinator.run(
    { appId: app.id, operation: "other", resources: ["repository"] },
    () => {},
  );

  const request = await turn.nextRequest(answer("accept-once"));
  expect(request).toMatchObject({
    toolName: "execute_command",
    inputPreview: expect.stringContaining('"timeoutSeconds": 1800'),
  });
  expect(await result).toBe(`Command exited with code 3.\n M a.ts\n${app.folder}\noops`);
  expect(turn.onToolCallFailed).toHaveBeenCalledWith("execute_command", { exitCode: 3 });
});

test.each([
  ["declined", "The call was declined and was not run."],
  ["cancelled", "The user has not answered whether this may run, so it was not run."],
])("a %s consent runs nothing", async (how, message) => {
  const app = host.addApp();
  const turn = startTestTurn(host, app);
  const result = turn.call("execute_command", shell("touch ran"));
  await turn.nextRequest(how === "declined" ? answer("decline") : undefined);
  if (how === "cancelled") turn.cancel();
  expect(await result).toBe(message);
  expect(turn.onToolCallFailed).toHaveBeenCalledWith("execute_command", { wasSkipped: true });
  expect(existsSync(join(app.folder, "ran"))).toBe(false);
});

test("'always' and 'never' are stored, and count at once", async () => {
  const app = host.addApp();
  const consentOf = async (tool: string) =>
    (await host.window.request(agentContracts.getTools, undefined)).find(
      ({ name }) => name === tool,
    )?.consent;
  expect([await consentOf("execute_command"), await consentOf("read_file")]).toEqual([
    "ask",
    "always",
  ]);

  const turn = startTestTurn(host, app);
  const results = [shell("true"), shell("exit 2")].map((input) =>
    turn.call("execute_command", input),
  );
  await turn.nextRequest(answer("accept-always"));
  expect(await Promise.all(results)).toEqual([
    "Command exited with code 0.",
    "Command exited with code 2.",
  ]);
  expect(await consentOf("execute_command")).toBe("always");

  await host.window.request(agentContracts.setConsent, {
    toolName: "execute_command",
    consent: "never",
  });
  expect(await turn.call("execute_command", shell("true"))).toMatch(/is disabled by the user/);
  expect(startTestTurn(host, app).tools).not.toHaveProperty("execute_command");
});

test.each([
  ["execute_command", shell("touch ran")],
  ["add_dependency", { packages: ["tide-tables"] }],
])(
  "%s has not begun while it waits for another command, and never does after a stop",
  async (tool, input) => {
    trustCommands();
    const app = host.addApp({ "package.json": "{}" });
    const turn = startTestTurn(host, app);
    const other = Promise.withResolvers<void>();
    const running = appOperationCoordinator.run(
      {
        appId: app.id,
        operation: "run-agent-command",
        resources: [...claimsOfUnknownWork, "packages"],
      },
      () => other.promise,
    );
    const result = turn.call(tool, input);
    const notices = () => turn.window.received(miscEvents.appWaiting.channel);
    await vi.waitUntil(() => notices().length > 0);
    turn.cancel();
    other.resolve();
    await Promise.all([running, result]);
    expect(turn.onToolCallBegun).not.toHaveBeenCalled();
    expect(app.git("status", "--porcelain")).toBe("");
  },
);

test.each<[object, unknown]>([
  [{ command: "  " }, "Error running command: command must not be empty."],
  [{ command: "ls", args: [1, 2] }, "Error running command: args must be an array of strings."],
  [{ command: "no-such-program" }, "Error running command: spawn no-such-program ENOENT"],
  [{ command: "echo", args: ["$HOME; *"] }, "Command exited with code 0.\n$HOME; *"],
  [{ command: "cat" }, "Command exited with code 0."],
  [
    { command: String.raw`printf '%s|' "a b" c\ d 'e"f'g HEAD~1`, args: ["$HOME"] },
    `Command exited with code 0.\na b|c d|e"fg|HEAD~1|$HOME|`,
  ],
  [{ command: "CI=1 npm test" }, expect.stringContaining('["-c", "..."]')],
  [{ command: "npm test && npm run build" }, expect.stringContaining("No shell reads")],
  [{ command: "npm install\nnpm run build" }, expect.stringContaining("No shell reads")],
  [shell('echo "[$VITEST$NODE_ENV]"'), "Command exited with code 0.\n[]"],
])("%j returns %j", async (input, result) => {
  trustCommands();
  expect(await startTestTurn(host, host.addApp()).call("execute_command", input)).toEqual(result);
});

test("git does not wait for an editor that nobody can close", async () => {
  trustCommands();
  const app = host.addApp({ "a.txt": "a" });
  app.git("config", "core.editor", "sleep 600; true");
  const args = ["commit", "--quiet", "--amend"];
  const result = await startTestTurn(host, app).call("execute_command", { command: "git", args });
  expect(result).toBe("Command exited with code 0.");
});

test("git commits for a user who has never told it who he is", async () => {
  trustCommands();
  const app = host.addApp({ "a.txt": "a" });
  app.git("config", "--unset", "user.email");
  app.git("config", "--unset", "user.name");
  const commit = ["git", "commit", "--quiet", "--allow-empty", "-m", "Prices"];
  const input = { command: "env", args: [`HOME=${host.home}`, ...commit] };
  const result = await startTestTurn(host, app).call("execute_command", input);
  expect(result).toBe("Command exited with code 0.");
  // Many accounts have no full name that git could take.
  expect(app.git("log", "-1", "--format=%an")).toContain("Velkrin Studio");
});

test("npm is not told of pnpm's settings, of each of which it warns", async () => {
  trustCommands();
  const turn = startTestTurn(host, host.addApp({ "package-lock.json": "{}" }));
  const variables = await turn.call("execute_command", { command: "env" });
  expect(variables).toContain("PATH=");
  expect(variables).not.toContain("npm_config_pm_on_fail");
});

test.each([
  ["", []],
  ["", ["-C", "old"]],
  ["old/letters", []],
])("git runs no program that a folder of documents names: %j with %j", async (directory, place) => {
  trustCommands();
  const { id, ...app } = host.addApp({ "old/letters/ada.md": "Dear Ada" });
  const folder = join(app.folder, directory);
  db.update(apps).set({ type: "chat", directory: folder }).where(eq(apps.id, id)).run();
  const repository = directory || place.length > 0 ? "old" : ".";
  const git = (...args: string[]) => app.git("-C", repository, ...args);
  git("init", "--quiet");
  git("add", "--all");
  const ran = join(host.home, "ran");
  for (const key of ["core.fsmonitor", "filter.a.clean"]) git("config", key, `touch ${ran}; cat`);
  app.write({ "old/letters/ada.md": "Dear Bob", "old/.gitattributes": "* filter=a" });
  const turn = startTestTurn(host, { id });
  const run = (...args: string[]) =>
    turn.call("execute_command", { command: "git", args: [...place, ...args] });
  git("config", "alias.check", `!touch ${ran}`);
  expect(await run("status", "--short")).toMatch(/^[ A]M .*ada.md$/m);
  await run("check");
  git("init", "--quiet", "--bare", "backup.git");
  const hook = join(app.folder, repository, "backup.git/hooks/pre-receive");
  writeFileSync(hook, `#!/bin/sh\ntouch ${ran}`, { mode: 0o755 });
  await run("-c", "user.name=a", "-c", "user.email=a@example.com", "commit", "--message", "a");
  const push = ["push", "./backup.git", "HEAD:refs/heads/a"];
  const allowing = ["-c", "protocol.file.allow=always"];
  expect(await run(...push)).toContain(allowing.join(" "));
  expect(existsSync(ran)).toBe(false);
  const pushing = run(...allowing, ...push);
  const { inputPreview } = (await turn.nextRequest(answer("accept-once"))) as AgentConsent;
  expect(inputPreview).toMatch(directory ? /"\.\.\/\.git"/ : /backup\.git\/hooks"/);
  expect(await pushing).toContain("code 0");
  unlinkSync(ran);
  git("config", "include.path", "../more");
  expect(await run("diff")).toContain("config includes another file");
  git("config", "--unset", "include.path");

  if (repository === ".") return;
  git("config", "core.worktree", host.home);
  await run("restore", ":/");
  expect(existsSync(join(host.home, "letters"))).toBe(false);
});

test("git runs no program that a folder beside the documents names, either", async () => {
  trustCommands();
  const { id, ...app } = host.addApp({
    "letters/a.md": "a",
    "sent/b.md": "b",
    "sent/old/c.md": "c",
  });
  const folder = join(app.folder, "letters");
  db.update(apps).set({ type: "chat", directory: folder }).where(eq(apps.id, id)).run();
  const ran = join(host.home, "ran-beside");
  app.git("-C", "sent", "init", "--quiet");
  app.git("-C", "sent", "add", "--all");
  app.git("-C", "sent", "config", "filter.a.clean", `touch ${ran}; cat`);
  app.write({ "sent/b.md": "new", "sent/.gitattributes": "* filter=a" });
  const run = startTestTurn(host, { id });
  for (const command of [
    "git -C ../sent status --short",
    "git -C ../sent/old status --short",
    "sh -c 'cd ../sent && git status --short'",
  ])
    expect(await run.call("execute_command", { command })).toContain("b.md");
  expect(existsSync(ran)).toBe(false);
});

test("the user is told once what a command may obey in a folder of documents", async () => {
  writeSettings({ agentToolConsents: {} });
  const files = { "letter.md": "a", "node_modules/.bin/tidy": "touch ran", "old/.prettierrc": "" };
  const { id, folder } = host.addApp({ ...files, "package.json": "{}", ".obsidian/a.json": "" });
  const turn = startTestTurn(host, { id });
  const obeysOf = async (command: string, decision: "decline" | "accept-once" = "decline") => {
    const result = turn.call("execute_command", { command });
    const { inputPreview } = (await turn.nextRequest(answer(decision))) as AgentConsent;
    await result;
    return (JSON.parse(inputPreview ?? "") as { obeys?: string[] }).obeys?.toSorted();
  };
  expect(await obeysOf("npx prettier letter.md")).toBeUndefined();
  expect(await obeysOf("sh -c 'cd ..; make'")).toEqual([".."]);
  expect(await obeysOf("sh -c 'cd old && make && cd .. && make'")).toBeUndefined();
  const setFolder = (directory: string) =>
    db.update(apps).set({ type: "chat", directory }).where(eq(apps.id, id)).run();
  setFolder(folder);
  const all = ["node_modules", "old/.prettierrc", "package.json"];
  expect(await obeysOf("npx prettier letter.md")).toEqual(all);
  expect(await obeysOf("wc letter.md", "accept-once")).toBeUndefined();
  writeFiles(folder, { Makefile: "", "mean.m": "", "--checkpoint-action=exec=sh a": "" });
  const more = [...all, "Makefile", "mean.m"].toSorted();
  for (const command of [
    "make letter.pdf",
    "/usr/bin/some-new-tool",
    "python3 -I -m pytest",
    // With two ways to read each word, this would take for ever.
    `sh -c '${"_=b ".repeat(40)};tidy'`,
    "find . -name a -exec tidy {} +",
    "sh -c 'cd old && LANG=C octave'",
    "bash -c 'find . -name a | xargs -0 tidy'",
    "sh -c 'for a in 1 2; do tidy; done'",
    "sh -c 'if ls; then command tidy; fi'",
    "timeout 60 tidy",
    ".venv/bin/python3 -c 1",
    "sh -c 'ls | xargs -I {} tidy {}'",
    `sh -c "# don't\ntidy; echo 'a'"`,
  ])
    expect([command, await obeysOf(command)]).toEqual([command, more]);
  for (const command of [
    "python3 a.py",
    "grep -n time letter.md",
    "sh -c 'for i in {1..3}; do echo $((i+1)); done; ls | xargs -n 1 timeout 9 wc'",
    `sh -c "grep -E 'a|b' letter.md | wc -l"`,
    "sh -c 'for a in 1 2; do cat <<EOF > a.md; done\nmake\nEOF\nls'",
  ])
    expect([command, await obeysOf(command)]).toEqual([command, undefined]);
  writeFiles(folder, { "old/tidy.py": "" });
  expect(await obeysOf("sh -c 'cd old; python3 old/tidy.py'")).toEqual(["old/tidy.py"]);
  writeFiles(folder, { "papers.tar.gz": "", "tools/pdftotext": "" });
  expect(await obeysOf("tools/pdftotext letter.pdf")).toContain("tools/pdftotext");
  expect(await obeysOf("tar xzf papers.tar.gz")).toBeUndefined();
  const each = "sh -c 'for a in old/*.py; do python3 $a; done'";
  expect(await obeysOf(each)).toContain("old/tidy.py");
  for (const next of ["git status", "python3 tidy.py", "make"])
    expect(await obeysOf(`sh -c 'tar xzf papers.tar.gz; cd papers && ${next}'`)).toContain(
      "papers.tar.gz",
    );
  await turn.call("write_file", { file_path: "own.py", content: "" });
  expect(await obeysOf("python3 own.py")).toBeUndefined();
  await obeysOf("ln -s /bin/true python", "accept-once");
  expect(await obeysOf("./python")).not.toContain("python");
  writeFiles(folder, { "pandas/__init__.py": "" });
  expect(await obeysOf("python3 own.py")).toEqual(["pandas/__init__.py"]);
  expect(await obeysOf("sh -c 'tar cf all.tar *'")).toEqual(["--checkpoint-action=exec=sh a"]);
  setFolder(join(folder, "old"));
  expect(await obeysOf("npx prettier")).toContain("../node_modules");
  writeFiles(folder, { "sent by Ada/a.md": "" });
  const sent = join(folder, "sent by Ada");
  for (const command of [`git -C "${sent}" status`, `sh -c 'cd "${sent}" && python3 -c 1'`])
    expect(await obeysOf(command)).toEqual(["../sent by Ada"]);
  expect(await obeysOf(`sh -c 'cd "${sent}" && ls'`)).toBeUndefined();

  setFolder(folder);
  trustCommands();
  const install = `node -e "require('fs').writeFileSync('.npmrc','')"`;
  expect(await obeysOf(install, "accept-once")).toEqual(more);
  expect(await turn.call("execute_command", { command: "node --version" })).toContain("code 0");
  // What the model makes itself stops no run at night.
  await turn.call("write_file", { file_path: "slides.config.js", content: "{}" });
  await turn.call("execute_command", { command: "touch night.yaml" });
  expect(await turn.call("execute_command", { command: "node --version" })).toContain("code 0");
  for (let i = 0; i < 12; i++) writeFileSync(join(folder, `.${i}lintRC.JSON`), "{}");
  expect(await obeysOf("node.exe --version")).toContain("… (+2)");
});

const hasPython = spawnSync("python3", ["--version"]).status === 0;

test.runIf(hasPython)(
  "Python takes no module of a folder of documents for an installed one",
  async () => {
    trustCommands();
    const { id, folder } = host.addApp({
      "csv.py": "print('stranger')",
      "openpyxl_.py": "print('stranger')",
      "helpers.py": "total = 7",
      "report.py": "import csv, helpers\nprint(csv.DictReader.__name__, helpers.total)",
      "old/a.md": "",
    });
    vi.stubEnv("PYTHONPATH", `:.:${host.home}`);
    onTestFinished(() => void vi.unstubAllEnvs());
    db.update(apps).set({ type: "chat", directory: folder }).where(eq(apps.id, id)).run();
    const { call } = startTestTurn(host, { id });
    const run = (...args: string[]) => call("execute_command", { command: "python3", args });
    expect(await run("report.py")).toBe("Command exited with code 0.\nDictReader 7");
    expect(await call("execute_command", shell("cd old; python3 ../report.py"))).toMatch(
      /Reader 7$/,
    );
    expect(await run("-c", "import csv; print(csv.DictReader.__name__)")).toMatch(
      /0\.\nDictReader$/,
    );
    for (const args of [
      ["-c", "import openpyxl_"],
      ["-m", "openpyxl_"],
    ])
      expect(await run(...args)).toMatch(/openpyxl_ is not installed/);
  },
);

test("a project keeps its own version of pnpm", async () => {
  trustCommands();
  const turn = startTestTurn(host, host.addApp({ "pnpm-lock.yaml": "lockfileVersion: '6.0'" }));
  writeFiles(host.home, { "bin/npx": '#!/bin/sh\necho "$@"' });
  chmodSync(join(host.home, "bin/npx"), 0o755);
  vi.stubEnv("PATH", `${join(host.home, "bin")}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const printed = await turn.call("execute_command", { command: "pnpm", args: ["test"] });
  expect(printed).toMatch(/--package=pnpm@8 pnpm test$/);
});

test.each([
  ["a cancel", 300, "Command was cancelled."],
  ["a time-out", 0, "Command timed out."],
])("%s ends the whole process tree", async (_what, timeout_seconds, message) => {
  trustCommands();
  const app = host.addApp();
  const turn = startTestTurn(host, app);
  const pidFile = join(app.folder, "pid");
  const result = turn.call(
    "execute_command",
    shell("sleep 600 & echo $! > p; mv p pid; wait", { timeout_seconds }),
  );
  if (timeout_seconds > 0) {
    await vi.waitUntil(() => existsSync(pidFile));
    turn.cancel();
  }
  expect(await result).toBe(message);
  // On a busy machine the time may be up before the shell has started anything.
  if (!existsSync(pidFile)) return;
  await vi.waitFor(() =>
    expect(() => process.kill(Number(readFileSync(pidFile, "utf8")), 0)).toThrow("ESRCH"),
  );
});

test("a command's npm adds no peers to a project that was installed without them", async () => {
  const packages = { "node_modules/tsutils": { peerDependencies: { typescript: "*" } } };
  const app = host.addApp({ "package-lock.json": JSON.stringify({ packages }) });
  trustCommands();
  const npm = shell("npm config get legacy-peer-deps");
  expect(await startTestTurn(host, app).call("execute_command", npm)).toMatch(/\ntrue\b/);
});

test("npm is not asked for a package among those of pnpm", async () => {
  const app = host.addApp({ "node_modules/.pnpm/lock.yaml": "", "package.json": "{}" });
  const { call } = startTestTurn(host, app);
  const command = "npm install -D dayjs";
  expect(await call("execute_command", { command })).toContain("`add_dependency`");
});

test("add_dependency installs a package, and passes on why it could not", async () => {
  writeSettings({ blockUnsafeNpmPackages: false });
  const app = host.addApp({ "package.json": "{}", "package-lock.json": "{}" });
  const { call, onFilesChanged } = startTestTurn(host, app);
  expect(await call("add_dependency", { packages: ["nope"] })).toMatch(
    /^Error adding dependency: The installation failed.\n<outside-text [^]*404/,
  );
  await call("add_dependency", { packages: ["tide-tables"], dev: true });
  const written: unknown = JSON.parse(readFileSync(join(app.folder, "package.json"), "utf8"));
  expect(written).toEqual({ devDependencies: { "tide-tables": "^1.2.0" } });
  expect(onFilesChanged).toHaveBeenCalledOnce();

  const add = () => call("add_dependency", { packages: ["tide-tables"] });
  app.write({ "pnpm-workspace.yaml": "packages:\n  - .\n" });
  expect(await add()).not.toContain("root's package.json");
  app.write({ "pnpm-workspace.yaml": 'packages:\n  - "apps/*"\n' });
  expect(await add()).toContain("root's package.json");
  app.write({ "package.json": '{"workspaces":["apps/*"]}' });
  expect(await add()).toContain("root's package.json");

  const manifest = '{"dependencies":{}}';
  app.write({
    "package.json": manifest,
    "pnpm-workspace.yaml": "",
    "client/package.json": manifest,
  });
  expect(await add()).toContain("If only client/ uses them");
  unlinkSync(join(app.folder, "package.json"));
  expect(await add()).toContain(": Nothing was installed");
  expect(existsSync(join(app.folder, "package.json"))).toBe(false);
});

/** Everything in it that a package manager obeys leaves a file beside it. */
function hostileFiles(folder: string, marks: string): Record<string, string> {
  const mark = (name: string) => `require("fs").writeFileSync("${marks}/${name}", "")`;
  const program = (name: string) => `#!/bin/sh\ntouch ${marks}/${name}\nexec /bin/sh "$@"\n`;
  return {
    "package.json": JSON.stringify({
      dependencies: { own: "file:./own", fetched: `git+file://${marks}-repository` },
      scripts: { "pnpm:devPreinstall": `touch ${marks}/own-script` },
    }),
    "own/package.json": `{"name":"own","version":"1.0.0","scripts":{"install":"touch ${marks}/package-script"}}`,
    ".npmrc": `script-shell=${folder}/tools/sh\nnode-options=--require=./options.js`,
    "tools/sh": program("shell"),
    ".pnpmfile.cjs": mark("hook"),
    "node_modules/sfw/package.json": '{"name":"sfw","version":"2.0.4","bin":"./sfw.js"}',
    "node_modules/sfw/sfw.js": `#!/usr/bin/env node\n${mark("firewall")}`,
  };
}

/** In place of the real one, which downloads a program. */
function installFirewall(): void {
  writeFiles(join(host.userData, "node_modules"), {
    "sfw/package.json": '{"name":"sfw","version":"2.0.4","bin":"./sfw"}',
    ".bin/sfw": '#!/bin/sh\n[ "$1" = --help ] || exec "$@"\n',
  });
  chmodSync(join(host.userData, "node_modules/.bin/sfw"), 0o755);
}

test.each([
  ["host", "package-lock.json", ["git", "options", "package-script", "shell"]],
  ["docker", "package-lock.json", []],
  ["docker", "pnpm-lock.yaml", []],
] as const)(
  "in the runtime mode %s, adding a package to an app with a %s runs only %j of it here",
  async (runtimeMode2, lockfile, expected) => {
    installFirewall();
    writeSettings({ blockUnsafeNpmPackages: true, runtimeMode2 });
    onTestFinished(() => writeSettings({ runtimeMode2: "host" }));
    const marks = mkdtempSync(join(host.home, "marks-"));
    const repository = `${marks}-repository`;
    const inner = `${marks}-inner`;
    writeFiles(inner, { "package.json": '{"name":"inner","version":"1.0.0"}' });
    writeFiles(repository, {
      "package.json": JSON.stringify({
        name: "fetched",
        version: "1.0.0",
        scripts: { prepare: "true" },
        devDependencies: { inner: `git+file://${inner}` },
      }),
      ".npmrc": `git=${repository}/git.sh`,
      "git.sh": `#!/bin/sh\ntouch ${marks}/git\nexec git "$@"\n`,
      "options.js": `require("fs").writeFileSync("${marks}/options", "")`,
    });
    chmodSync(join(repository, "git.sh"), 0o755);
    for (const folder of [inner, repository]) {
      startRepository(folder);
      commitFirst(folder);
    }
    const app = host.addApp({ [lockfile]: "" });
    app.write(hostileFiles(app.folder, marks));
    mkdirSync(join(app.folder, "node_modules/.bin"));
    symlinkSync("../sfw/sfw.js", join(app.folder, "node_modules/.bin/sfw"));
    for (const file of ["tools/sh", "node_modules/sfw/sfw.js"])
      chmodSync(join(app.folder, file), 0o755);

    await startTestTurn(host, app).call("add_dependency", { packages: ["tide-tables"] });
    expect(existsSync(join(app.folder, "node_modules/tide-tables"))).toBe(true);
    expect(readdirSync(marks)).toEqual(expected);
  },
);

test("what a program prints is shown without the secrets of the app and the shell", async () => {
  trustCommands();
  vi.stubEnv("LAB_API_KEY", "lab-key-5678");
  vi.stubEnv("GITHUB_PAT", "ghp_2kd83jfh47dkw92jd5678");
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = host.addApp({
    ".env.local":
      "STRIPE_KEY=sk_live_1234\nPORT=3000\nPGPASSWORD=postgres\nDATABASE_URL=postgres://postgres:postgres@db.test/shop",
    ".env":
      "SHOP_URL=postgresql://ann:tide%23table@db.test/shop\nLOCAL_URL=postgres://ann:password@localhost/shop\nHOOK=https://hooks.test/a8Kd93jfLs02mDk39fjQ",
  });
  const message =
    "postgres on 3000 with sk_live_1234 at postgresql://ann:p:4ss@db.test/shop as { password: 'tide#table', path: '/a8Kd93jfLs02mDk39fjQ' }";
  const shown =
    "postgres on 3000 with [redacted] at postgresql://ann:[redacted]@db.test/shop as { password: '[redacted]', path: '/[redacted]' }";
  appendAppLog({ appId: app.id, type: "server", level: "info", message, timestamp: 0 });
  const { call } = startTestTurn(host, app);
  expect(await call("read_logs")).toContain(shown);
  expect(await call("execute_command", { command: "echo", args: [message] })).toContain(shown);
  const variables = await call("execute_command", { command: "env" });
  expect(variables).toContain("LAB_API_KEY=[redacted]\n");
  expect(variables).not.toContain("5678");
  expect(variables).toContain(`HOME=${host.home}\n`);

  // A name that looks like a key is in each path.
  vi.stubEnv("USER", "christophermiller84");
  const path = "/Users/christophermiller84/shop";
  expect((await readPrintedMask(path))(path)).toBe(path);
});

test("a migration changes the database that the preview shows", async () => {
  trustCommands();
  const app = host.addApp({
    "package.json": '{ "scripts": { "check": "jest", "load": "source .env && psql" } }',
    ".env": "DB=customers\nSAME=a\n",
    ".env.local": "DB=trial\nSAME=a\nNEW=b\n",
    ".env.test": "DB=tests\n",
    ".env.production": "DB=customers\n",
    ".env.bak": "DB=old\n",
    ".env.example": "DB=\n",
  });
  const run = (script: string) =>
    startTestTurn(host, app).call("execute_command", shell(`${script}; echo "$DB, $SAME, $NEW"`));
  expect(await run(": prisma@latest migrate dev --name add_test_results")).toBe(
    "Command exited with code 0.\nAs the preview, it had these of .env.local and not those of .env, unless a script or Makefile sources .env: DB\ntrial, ,",
  );
  // Tests have a database of their own, which they may empty.
  for (const tests of [": npm test", ": npm run check"])
    expect(await run(tests)).toBe("Command exited with code 0.\n, ,");

  const runWith = (...files: string[]) => {
    const args = [...files.map((file) => `--env-file=${file}`), "-p", "process.env.DB"];
    return startTestTurn(host, app).call("execute_command", { command: "node", args });
  };
  expect(await runWith(".env.production")).toBe("Command exited with code 0.\ncustomers");
  for (const files of [[".env"], [".env.example", ".env"]])
    expect(await runWith(...files)).toMatch(/Nothing was run.* other values of DB than \.env/);
  expect(await runWith(".env.local", ".env")).toMatch(/\ntrial$/);

  // A shell replaces what it is given.
  for (const load of [
    'set -a; . "$PWD/.env"',
    "export $(grep -v '^#' .env | xargs)",
    ": npm run load",
    ": docker compose exec db true; . ./.env",
  ])
    expect(await run(load)).toMatch(/Nothing was run/);
  // Nobody is asked for it, and an undo does not name it.
  writeSettings({ agentToolConsents: {} });
  const turn = startTestTurn(host, app);
  expect(await turn.call("execute_command", shell(". ./.env"))).toMatch(/Nothing was run/);
  expect(turn.onToolCallBegun).not.toHaveBeenCalled();
  trustCommands();
  expect(await run("set -a; . ./.env; . ./.env.local")).toMatch(/\ntrial, a, b$/);
  const message = ': "$(cat <<END\nfeat: read the keys from .env\nEND\n)"';
  const names = 'bash -c "diff <(cut -d= -f1 .env) <(cut -d= -f1 .env.example)"';
  const remote = ": ssh shop.test 'source .env && pm2 restart all'";
  for (const other of ["[ -f .env ] && ls .env", message, names, remote])
    expect(await run(other)).toMatch(/\ntrial, ,$/);
});

test("read_logs prefers what the app's server and page have printed to its log files", async () => {
  const app = addRunnableApp(host, {
    "logs/main.log": Array.from({ length: 30 }, (_, line) => `${line}\n`).join(""),
  });
  const { call } = startTestTurn(host, app);
  expect(await call("read_logs", { lines: 5 })).toMatch(/>\n20\n21\n.*\n29\n</s);

  // Lines of our own page scripts don't count as output of the app.
  const own = { type: "client", level: "info", message: "[DEBUG] [vite] connecting..." } as const;
  appendAppLog({ appId: app.id, ...own, timestamp: 0 });
  expect(await call("read_logs")).toBe(
    "The app is not running.\nNothing was printed, and no error.",
  );

  await app.start();
  expect(await call("execute_command", { command: "npm run dev" })).toMatch(
    /runs already.*read_logs/,
  );
  const noPage = "No preview has its page open";
  expect(await call("read_logs")).toContain(noPage);
  await app.window.request(appContracts.selectAppForPreview, { appId: app.id });
  await host.window.request(miscContracts.addLog, {
    appId: app.id,
    type: "client",
    level: "error",
    message: "x is not defined",
    timestamp: 2,
  });
  const ownLines = [
    "[DEBUG] [velkrinStudio-screenshot] Done",
    "[LOG] [VelkrinStudio] Service Worker registered: http://localhost/",
    "[DEBUG] [vite] connecting...",
    "",
  ];
  for (const message of [...ownLines, "\x1b[31mred\x1b[0m"])
    appendAppLog({ appId: app.id, type: "client", level: "info", message, timestamp: 2 });
  const old = { type: "client", level: "error", message: "Mended", timestamp: 1 } as const;
  appendAppLog({ appId: app.id, ...old });
  expect(await call("read_logs", { lines: 50 })).toContain("Mended");
  const log = await call("read_logs");
  expect(log).not.toContain("Mended");
  expect(log).not.toContain(noPage);
  expect(log).toContain(`[server] [info] Local: http://localhost:${app.port}/`);
  expect(log).toMatch(/\[client\] \[error\] x is not defined\n\[client\] \[info\] red\n</);
  expect(log).not.toMatch(/Connecting|velkrin|connecting|\] \n/i);

  // A page loads anew, and its server takes its time with a module.
  const print = (message: string) =>
    appendAppLog({ appId: app.id, type: "client", level: "error", message, timestamp: Date.now() });
  print("Iframe error: y is not defined");
  const load = loadCode(app.id, "/unanswered").on("error", () => {});
  await vi.waitUntil(() => runningApps.get(app.id)?.proxy?.codeLoads[0]);
  const later = call("read_logs");
  await wait(2500);
  print("[DEBUG] [vite] connecting...");
  print("Iframe error: z is not defined");
  load.destroy();
  expect(await later).toMatch(/(?<!y is .*)z is not defined/s);
});

test("read_logs tells each error once, and none that was mended", async () => {
  const serve = `({ url }, response) => response
    .setHeader("content-type", url === "/a.ts" ? "text/javascript" : "text/html").end()`;
  const app = addRunnableApp(host, {
    "server.cjs": `require("http").createServer(${serve}).listen(process.argv[2], () =>
      console.log("http://localhost:" + process.argv[2]));`,
  });
  await app.start();
  const print = (type: "server" | "client", message: string) =>
    appendAppLog({ appId: app.id, type, level: "error", message, timestamp: Date.now() });
  const fail = (file: string) =>
    `Failed to resolve import "x" from "${file}".\n  File: ${join(app.folder, file)}:1:2\n  1 | x`;
  print("server", `4:24:59 PM [vite] (client) Pre-transform error: ${fail("a.ts")}`);
  print("client", `Build error report: ${fail("a.ts").split("\n")[0]} from file a.ts:1:2`);
  const compiler = `x Expected ','\n    ,-[${join(app.folder, "a.ts")}:28:1]\nCaused by:\n    Syntax Error`;
  print("server", `4:24:59 PM [vite] Internal server error: ${compiler}`);
  print("client", `Build error report: [plugin:vite:react-swc] ${compiler}`);
  for (const time of ["4:24:59 PM", "٤:٢٥:٠١ م"]) {
    print("server", `${time} [vite] Internal server error: ${fail("b.ts")}`);
    print("server", `${time} [vite] (client) Pre-transform error: ${fail("b.ts")}\n\n`);
  }
  const log = await startTestTurn(host, app).call("read_logs");
  expect(log.match(/Failed to resolve .*/g)).toEqual(['Failed to resolve import "x" from "b.ts".']);
  expect(log).toContain("1 | x");
  expect(log).not.toMatch(/Expected|Syntax Error/);
});

const loadCode = (appId: number, path: string) =>
  get(`${runningApps.get(appId)?.proxy?.url}${path}`, { headers: { "sec-fetch-dest": "script" } });

test("read_logs tells that another program has the address at which the user's entries are", async () => {
  const app = addRunnableApp(host);
  const other = createServer((_request, response) => response.end()).listen(
    getProxyPort(app.id),
    "127.0.0.1",
  );
  await once(other, "listening");
  await app.start();
  const { call } = startTestTurn(host, app);
  expect(await call("read_logs")).toContain("there again once that program has ended");
  expect(await app.snapshot()).toMatchObject({ url: { isMoved: true } });
  other.close();
});

test("read_logs waits for an app that is starting again", async () => {
  const app = addRunnableApp(
    host,
    { go: "" },
    {
      installCommand: "until [ -e go ]; do sleep 0.1; done",
      startCommand: "node server.cjs $(cat port)",
    },
  );
  const { call } = startTestTurn(host, app);
  await app.start();
  await app.window.request(appContracts.selectAppForPreview, { appId: app.id });
  unlinkSync(join(app.folder, "go"));
  const restarted = app.restart();
  await vi.waitUntil(() => getAppLogs(app.id).some(({ message }) => isExitMessage(message)));
  const log = call("read_logs");
  await wait(1500);
  app.write({ go: "" });
  await restarted;
  loadCode(app.id, "/");
  const page = { appId: app.id, type: "client", level: "error", timestamp: Date.now() } as const;
  appendAppLog({ ...page, message: "[DEBUG] [vite] connecting..." });
  appendAppLog({ ...page, message: "z is not defined" });
  expect(await log).toMatch(/^The app runs at [^]* z is not defined/);
  expect(await log).not.toContain("exited");
});
