/*
 * Runs npm installs for the add-dependency tags of a chat answer against a test registry that
 * serves two packages. Each test makes an app with such an answer, then either approves the whole
 * answer or requests the packages of one tag. The results are read back from the app's git
 * repository and from the stored message, where npm's output ends up inside the tags.
 */
import { beforeAll, expect, test } from "vitest";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NpmRegistry } from "#testing/services/npm-registry.ts";
import { addAnswer, storedMessage, tag } from "../test-support/answers.ts";

serveForTests(new NpmRegistry({ left: ["1.0.0", "1.2.0", "2.0.0"], right: ["3.0.0"] }));
const host = startTestHost();
beforeAll(() => writeSettings({ blockUnsafeNpmPackages: false }));

function addAppWithAnswer(...packages: string[]) {
  const app = host.addApp({
    "package.json": JSON.stringify({
      packageManager: "npm@10.0.0",
      dependencies: { left: "^1.0.0" },
    }),
    "package-lock.json": JSON.stringify({ lockfileVersion: 3, packages: {} }),
    ".gitignore": "node_modules",
    ".npmrc": "audit=false\nupdate-notifier=false",
  });
  // Each argument becomes one tag, and may list several packages with spaces between them.
  const tags = packages.map((list) => tag("add-dependency", { packages: list }));
  return { app, answer: addAnswer(host.addChat(app.id), tags.join("\n")) };
}

test("commits what npm installed before a step failed, and says which failed", async () => {
  // The registry does not have `missing`, so its 404 must not keep `right` from being installed.
  const { app, answer } = addAppWithAnswer("missing@1.0.0 right");
  expect(await host.window.request(proposalContracts.approveProposal, answer)).toEqual({
    success: true,
  });

  expect(app.git("log", "-1", "--format=%s")).toBe(
    "wrote 2 file(s), installed or updated right package(s)",
  );
  expect(app.git("show", "HEAD:package.json")).toContain('"right":"^3.0.0"');
  expect(storedMessage(answer)?.content).toMatch(
    /message="Partially installed or updated dependencies: right\. [^"]+">Installed or updated right before .*404/s,
  );
});

test("installs the packages of all tags at once, and shows the output in each", async () => {
  const { app, answer } = addAppWithAnswer("right", "left right");
  await host.window.request(proposalContracts.approveProposal, answer);
  // `right` is in both tags but is named once, at its first place.
  expect(app.git("log", "-1", "--format=%s")).toContain("updated right, left package(s)");
  expect(storedMessage(answer)?.content).toMatch(
    /^<[\w-]+ packages="right">[^<]*added [^<]*<\/[\w-]+>\n<[\w-]+ packages="left right">[^<]*added /,
  );
});

test("installs a stored tag on demand, keeps a declared range and stores the output", async () => {
  const { app, answer } = addAppWithAnswer(" left ");
  const addDependency = (packages: string[]) =>
    host.window.request(miscContracts.addDependency, { chatId: answer.chatId, packages });
  // One tag has to match the whole list: that `left` has a tag is not enough.
  await expect(addDependency(["left", "right"])).rejects.toThrow(
    "Message with packages left, right not found",
  );

  await addDependency(["left"]);
  // `git grep` reads the working tree, so this holds without a commit.
  expect(app.git("grep", "--untracked", '"version"', "package-lock.json")).toContain("1.2.0");
  expect(storedMessage(answer)?.content).toMatch(
    /^<velkrin-studio-add-dependency packages="left">[^<]*added 1 package/,
  );
});

test("two tags of one answer that are installed at the same time both show their output", async () => {
  const { answer } = addAppWithAnswer("left", "right");
  const { chatId } = answer;
  // Both requests change the same message, so neither may overwrite the output that the other has
  // stored.
  await Promise.all(
    ["left", "right"].map((name) =>
      host.window.request(miscContracts.addDependency, { chatId, packages: [name] }),
    ),
  );
  expect(storedMessage(answer)?.content).toMatch(
    /^<[\w-]+ packages="left">[^<]+<\/[\w-]+>\n<[\w-]+ packages="right">[^<]+</,
  );
});
