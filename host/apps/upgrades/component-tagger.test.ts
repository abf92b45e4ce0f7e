/*
 * Runs the installation of the tagger in temporary projects with git, with a toolchain that
 * records commands in place of running them. The first tests follow the ways to success: one
 * command, another package manager, or a repeated try. The others let it fail at different points
 * and compare what is left in the app with what was there before or was saved meanwhile.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { installComponentTagger, needsComponentTaggerUpgrade } from "./component-tagger.ts";
import { recordingToolchain } from "./test-support/test-toolchain.ts";
import type { AppCommand } from "./toolchain.ts";
import { componentTaggerPackage } from "./vite-config.ts";

const projects = temporaryProjects();
const recorder = recordingToolchain();
const { toolchain } = recorder;
/**
 * Holds both things that the upgrade looks for: the React plugin, which makes an app need the
 * tagger, and a `plugins: [` to put it into.
 */
const config = `import react from "@vitejs/plugin-react";\nexport default { plugins: [react()] };\n`;
/**
 * `files` comes last, so a test can replace the configuration or the manifest.
 */
const addApp = (files: Record<string, string> = {}) =>
  projects.add(
    "shop",
    { "vite.config.ts": config, "package.json": "{}", ...files },
    { withGit: true },
  );
const configOf = (folder: string) => readFileSync(join(folder, "vite.config.ts"), "utf8");

test("the tagger is installed from a file in the app, and committed without the user's work", async () => {
  const { folder, git } = addApp({ "src/main.ts": "" });
  writeFileSync(join(folder, "src/main.ts"), "// begun");
  // Staged on purpose: a commit of the whole index would take this file along.
  git("add", ".");
  expect(await needsComponentTaggerUpgrade(folder)).toBe(true);
  await installComponentTagger(folder, toolchain);
  expect(await needsComponentTaggerUpgrade(folder)).toBe(false);
  const [command, ...others] = recorder.commands;
  expect(others).toEqual([]);
  const install =
    /^pnpm --config\.pm-on-fail=ignore add --ignore-workspace-root-check -D (.+)@file:(.+)$/;
  // The path after "file:" is relative to the app, so the file has to be there for the package
  // manager to find it.
  const [, name, file] = install.exec(command!)!;
  expect(name).toBe(componentTaggerPackage);
  expect(existsSync(join(folder, file!))).toBe(true);
  expect(git("log", "-1", "--format=%s")).toBe("add VelkrinStudio component tagger");
  // "M" in the first column means still staged. As this is the only entry, the upgrade has left
  // nothing of its own uncommitted.
  expect(git("status", "--porcelain")).toBe("M  src/main.ts");
});

test.each([
  ["npm steps in for pnpm", "pnpm", ["pnpm", "npm"]],
  ["an app of npm gets no packages of pnpm", "npm", ["npm"]],
  ["an app of Yarn keeps Yarn", "yarn@4", ["yarn@4"]],
] as const)("%s", async (_title, manager, programs) => {
  const { folder } = addApp();
  // Makes commands of pnpm fail. Only the first case runs one, so only there a second program
  // follows.
  recorder.failing = /^pnpm/;
  await installComponentTagger(folder, { ...toolchain, packageManagerOf: async () => manager });
  expect(recorder.commands.map((command) => command.split(" ")[0])).toEqual(programs);
  expect(configOf(folder)).not.toBe(config);
});

test("the packages of another pnpm are installed anew before the tagger is added", async () => {
  const run = async (command: AppCommand) => {
    await toolchain.runLoggedCommand(command);
    // The command is recorded before this check, so a length of 1 means the first one. It alone
    // fails, and the later two succeed.
    if (recorder.commands.length === 1) throw new Error("ERR_PNPM_UNEXPECTED_STORE");
  };
  await installComponentTagger(addApp().folder, { ...toolchain, runCommandWithBuildSelfHeal: run });
  const steps = recorder.commands.map((command) => / (add|install)\b/.exec(command)?.[1]);
  expect(steps).toEqual(["add", "install", "add"]);
});

test("when nothing can install the tagger, the app is as it was", async () => {
  const { folder, git } = addApp();
  // Fails like a package manager that has already written its files: one changed, one new. Both
  // ways to run a command get it, so no fallback can succeed.
  const failLate = async () => {
    writeFileSync(join(folder, "package.json"), '{ "devDependencies": {} }');
    writeFileSync(join(folder, "pnpm-lock.yaml"), "lockfileVersion: '9.0'");
    throw new Error("Ignored build scripts");
  };
  const failing = { runCommandWithBuildSelfHeal: failLate, runLoggedCommand: failLate };
  const installed = installComponentTagger(folder, { ...toolchain, ...failing });
  await expect(installed).rejects.toThrow("Failed to install component tagger dependency");
  // Untracked files would be listed too, so this also proves that the new lockfile is gone.
  expect(git("status", "--porcelain")).toBe("");
});

test("what is saved while an upgrade fails stays", async () => {
  const { folder } = addApp({ "package.json": '{ "name": "shop" }' });
  const manifest = { name: "shop", scripts: { dev: "vite" } };
  // Plays two writers at once: the user saves a configuration and a script, while the installation
  // adds its dependency to the same manifest.
  const failLate = async () => {
    writeFileSync(join(folder, "vite.config.ts"), "export default { mine: true };");
    const installed = { ...manifest, devDependencies: { [componentTaggerPackage]: "1.0.0" } };
    writeFileSync(join(folder, "package.json"), JSON.stringify(installed));
    throw new Error("No connection");
  };
  const failing = { runCommandWithBuildSelfHeal: failLate, runLoggedCommand: failLate };
  const installed = installComponentTagger(folder, { ...toolchain, ...failing });
  await expect(installed).rejects.toThrow("Failed to install component tagger dependency");
  expect(configOf(folder)).toBe("export default { mine: true };");
  // Putting the old manifest back whole would lose `scripts`. Only the entry of the tagger may go,
  // together with the `devDependencies` that it came in.
  expect(JSON.parse(readFileSync(join(folder, "package.json"), "utf8"))).toEqual(manifest);
});

test("a configuration without plugins is left alone", async () => {
  const { folder } = addApp({ "vite.config.ts": "export default {};" });
  const installed = installComponentTagger(folder, toolchain);
  const message = "Could not find 'plugins: [' in vite.config.ts. Manual installation required.";
  await expect(installed).rejects.toThrow(message);
  expect(configOf(folder)).toBe("export default {};");
  // The configuration is worked out before anything is installed, so its failure leaves no command
  // behind.
  expect(recorder.commands).toEqual([]);
});
