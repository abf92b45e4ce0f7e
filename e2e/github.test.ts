/*
 * Takes two apps through their life with a fake GitHub whose repositories can be inspected and
 * changed with git. The first app is created locally, linked, and then brought into a conflict
 * from both sides; the second starts as a remote repository and is imported. One server answers
 * for GitHub and for the model, and both tests share one application. Replies of the model are
 * queued before the click that makes the agent ask for them.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { GitHubService, gitHubUser, gitHubUserCode } from "#testing/services/github.ts";
import { ModelService } from "#testing/services/models.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { startJourney } from "./journey.ts";

const gitHub = new GitHubService();
const models = new ModelService();
const server = serveForTests(gitHub, models);
const model = new ScriptedModel(models, server);
/**
 * With this consent given beforehand, the agent can write the resolved file without stopping for a
 * question.
 */
const journey = startJourney(() => ({
  env: server.env,
  settings: { selectedModel: scriptedModelSelection, agentToolConsents: { write_file: "always" } },
}));

test("an app is linked, branched, shared, and synced through a conflict that the agent resolves", async () => {
  const { studio } = journey;
  const app = await studio.seedIdleApp("Tide Times");
  const details = `/app-details?appId=${app.id}`;
  const page = await studio.open(details);
  const panel = page.getByRole("region", { name: "GitHub" });
  const click = (name: string) => page.getByRole("button", { name }).click();
  const pushed = () => panel.getByText("Successfully pushed to GitHub!").waitFor();

  await click("Connect to GitHub");
  await panel.getByText(gitHubUserCode).waitFor();
  // Cleared only after the code has been seen, so the panel is first observed while the sign-in is
  // still pending.
  gitHub.deviceError = null;
  await panel.getByLabel("Repository Name").fill("Tides");
  await panel.getByText("Repository name is available!").waitFor();
  await click("Create Repo");
  await pushed();
  const remote = gitHub.repo("tides");
  // Equal commit ids mean that the whole history arrived, not merely the same files.
  expect(remote.git("rev-parse", "main")).toBe(app.git("rev-parse", "HEAD"));

  await click("Branch actions");
  await page.getByRole("menuitem", { name: "Create new branch" }).click();
  await page.getByLabel("Branch Name").fill("feature/map");
  await page.getByLabel("Branch Name").press("Enter");
  await panel.getByText("Switched to branch 'feature/map'").waitFor();
  // Creating the branch also switched to it. The way back matters, because the conflict below is
  // made on main.
  await panel.getByRole("combobox").filter({ hasText: "feature/map" }).click();
  await page.getByRole("option", { name: "main" }).click();
  await panel.getByText("Switched to branch 'main'").waitFor();

  await click("Collaborators");
  await panel.getByLabel("GitHub username").fill("bob");
  await click("Invite");
  await panel.getByRole("button", { name: "Remove bob" }).waitFor();

  // Both sides now change the same file on top of the last pushed commit, which is what makes the
  // conflict. The local commit uses -a, which takes in tracked files only, and names its own
  // author.
  remote.commit({ "README.md": "Theirs\n" });
  writeFileSync(join(app.folder, "README.md"), "Ours\n");
  app.git("-c", "user.name=Ann", "-c", "user.email=a@example.com", "commit", "-am", "Ours");
  await click("Sync to GitHub");
  await panel.getByText("Resolve 1 conflict to continue syncing.").waitFor();
  // One reply for each request of the turn: the agent reads the file, writes the merged text, and
  // then closes with a sentence.
  model.reply(
    { tools: { read_file: { file_path: "README.md" } } },
    { tools: { write_file: { file_path: "README.md", content: "Both\n" } } },
    "Resolved it.",
  );
  await click("Resolve with AI");
  await page.getByText("Resolved it.").waitFor();
  // Resolving leads to the chat, so the details have to be opened again to continue.
  await studio.open(details);
  await click("Continue to Sync");
  // He has made a version himself.
  await panel.getByText("1 file would be published:").waitFor();
  await click("Publish");
  await pushed();

  // Neither "Theirs" nor "Ours" won; main holds what the agent wrote.
  expect(remote.git("show", "main:README.md")).toBe("Both");
  // The newest commit carries the address of the GitHub account, not the one given to the manual
  // commit above.
  expect(remote.git("log", "-1", "--format=%ae", "main")).toBe(gitHubUser.email);
  expect(studio.log()).not.toContain(gitHubUser.token);
});

test('a repository on "master" is imported by its address, gets its rules, and syncs', async () => {
  const { studio } = journey;
  const remote = await gitHub.addRepo("ferries", { branch: "master" });
  remote.commit({ "README.md": "# Ferries\n" });
  // The token is put into the settings directly, which spares this test the sign-in with a code.
  await studio.seedSettings({ githubAccessToken: { value: gitHubUser.token } });
  const page = await studio.open("/");
  const click = (name: string | RegExp) => page.getByRole("button", { name }).first().click();

  await click("Import Project");
  await click(/^Programming project/);
  await page.getByRole("tab", { name: "Your GitHub repos" }).click();
  // The list of the account's repositories is only checked here; the import itself goes by address
  // in the other tab.
  await page.getByTestId("github-repo-row-ann-ferries").waitFor();
  await page.getByRole("tab", { name: "GitHub URL" }).click();
  await page.getByLabel("Repository URL").fill("https://github.com/ann/ferries.git");
  await click("Advanced options");
  // The command "true" succeeds without doing anything, so neither an install nor a server of the
  // app is involved.
  await page.getByLabel("Install command").fill("true");
  await page.getByLabel("Start command").fill("true");
  // Queued before the import, since the request for the rules follows from it without a message
  // from the user.
  model.reply("Here are the rules.");
  await page.getByRole("dialog").getByRole("button", { name: "Import", exact: true }).click();
  await page.getByText("Here are the rules.").waitFor();

  const { apps } = await studio.request(appContracts.listApps, undefined);
  await studio.open(`/app-details?appId=${apps.find(({ name }) => name === "ferries")?.id}`);
  await click("Sync to GitHub");
  await page.getByText("Successfully pushed to GitHub!").waitFor();
});
