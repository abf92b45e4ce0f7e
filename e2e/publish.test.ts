/*
 * Takes two apps through the services around the studio, with test servers in place of GitHub,
 * Google, Neon and Vercel. One test migrates a database schema to production and deploys to
 * Vercel; the other syncs a project with Google Drive and deletes it there. Each starts with an
 * app of its own but shares the journey and its accounts. The interface is driven as a user would,
 * and the outcome is checked in the services' own state. Both end by making sure that the log
 * holds none of the secrets used.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { expect, test } from "vitest";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { GitHubService, gitHubUser } from "#testing/services/github.ts";
import { GoogleService, googleUserEmail } from "#testing/services/google.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { VercelService, vercelToken } from "#testing/services/vercel.ts";
import { seeBriefly, startJourney } from "./journey.ts";
import type { Studio } from "./studio.ts";

const google = new GoogleService();
const neon = new NeonService();
const vercel = new VercelService();
const server = serveForTests(new GitHubService(), google, neon, vercel);
const journey = startJourney(() => ({
  env: server.env,
  settings: { githubAccessToken: { value: gitHubUser.token }, neon: accountTokens() },
  prepare: installLinkFollower,
}));

/** Stands in for the user's browser: it follows the link that it is given to its end. */
function installLinkFollower({ home, env }: Studio): void {
  // This folder goes to the front of `PATH`, so the script is found before any real `xdg-open` and
  // no browser starts. With `-e`, Node puts the first extra argument at `argv[1]`, which here is
  // the link; `fetch` then follows its redirects. The file mode matters, as a script that isn't
  // executable would be passed over.
  const folder = join(home, "bin");
  mkdirSync(folder);
  const script = `#!/bin/sh\nexec '${process.execPath}' -e 'fetch(process.argv[1])' "$1"\n`;
  writeFileSync(join(folder, "xdg-open"), script, { mode: 0o755 });
  env.PATH = folder + delimiter + env.PATH;
}

test("an app's schema goes to production, and the app to Vercel", async () => {
  const { studio } = journey;
  const app = await studio.seedIdleApp("Tide Times");
  // A Next.js app needs no server layer for its database.
  writeFileSync(join(app.folder, "next.config.ts"), "");
  const production = await neon.addProject("Tides");
  await neon.query(
    production.id,
    "CREATE TABLE tides (height int, note text); INSERT INTO tides VALUES (3, 'Neap')",
  );
  // Branched after the table has its row, and changed only afterwards, so the two schemas differ
  // by a dropped column and a new table. The one note, "Neap", is what the warning about a row
  // with something in it refers to.
  const development = await neon.addBranch(production, "development");
  await neon.query(
    development.id,
    "ALTER TABLE tides DROP note; CREATE TABLE ports (id serial PRIMARY KEY)",
  );
  await studio.request(neonContracts.setAppProject, {
    appId: app.id,
    projectId: production.project_id,
  });

  const page = await studio.open(`/chat?id=${app.chatId}`);
  const click = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();
  await click("Publish");
  await page.getByText("GitHub Required for Vercel Deployment").waitFor();
  await click(/^Production/);
  await click("Continue");
  await click("Migrate to production");
  await page.getByText('"note" of "tides" is dropped: 1 row has something in it.').waitFor();
  await click("I understand, continue");
  // Kept as a function so that `seeBriefly` can start the click itself, as the message it looks
  // for may not stay.
  const migrate = () => click("I understand, migrate to production");
  await seeBriefly(page, "The production schema is up to date.", migrate);
  // One row proves three things: `note` is gone, the height 3 has survived, and `ports` exists but
  // is empty, since the left join fills its `id` with null.
  expect(await neon.query(production.id, "SELECT * FROM tides LEFT JOIN ports ON true")).toEqual([
    { height: 3, id: null },
  ]);

  await click("Create Repo");
  await page.getByLabel("Vercel Access Token").fill(vercelToken);
  await click("Save Access Token");
  await page.getByText("NEON_AUTH_COOKIE_SECRET").waitFor();
  await click("Create Project");
  await page.getByText("READY", { exact: true }).waitFor();
  expect(production.domains).toEqual(["https://tide-times.vercel.app"]);
  await seeBriefly(page, "Variables copied to Vercel", () => click("Sync to Vercel"));
  await click("Environment variables");
  await page.getByLabel("DATABASE_URL", { exact: true }).waitFor();

  // Stands at the end, when both the token and the database password have been through all the
  // steps that could log them.
  for (const secret of [vercelToken, "neon-password"]) expect(studio.log()).not.toContain(secret);
});

test("a project is synced with Google Drive, and deleted there with the app", async () => {
  const { studio } = journey;
  const app = await studio.seedIdleApp("Seed Ledger");
  const page = await studio.open(`/app-details?appId=${app.id}`);
  const click = (name: string) => page.getByRole("button", { name }).click();
  await click("Connect Google Drive");
  await page.getByText(`Connected as ${googleUserEmail}`).waitFor();
  const sync = page.getByRole("switch", { name: "Sync with Google Drive" });
  await seeBriefly(page, /Drive sync enabled — \d+ uploaded/, () => sync.click());

  // The synced folder is an entry among the service's files, found by the app's name. Its id is
  // kept because the last check needs it after the deletion.
  const folder = [...google.files.values()].find(({ name }) => name === "Seed Ledger")!;
  // Changes the file on the side of the service, so the next sync has exactly one thing to
  // download.
  google.change(folder.id, { "notes/seeds.md": "Beans" });
  await seeBriefly(page, "1 downloaded", () => click("Sync now"));
  expect(readFileSync(join(app.folder, "notes", "seeds.md"), "utf8")).toBe("Beans");
  await page.getByText("App Upgrades").waitFor();

  await click("More options");
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("checkbox", { name: /from Google Drive/ }).click();
  await click("Delete App");
  await expect.poll(() => google.files.has(folder.id)).toBe(false);

  // Deleting leads away from the details page; the wait keeps the click on "Settings" from falling
  // into that navigation.
  await expect.poll(() => page.url()).not.toContain("app-details");
  await page.getByRole("link", { name: "Settings" }).click();
  await page.getByText("Integrations", { exact: true }).first().click();
  await click("Disconnect from Google Drive");
  await page.getByText(`Connected as ${googleUserEmail}`).waitFor({ state: "hidden" });
  for (const token of google.accessTokens) expect(studio.log()).not.toContain(token);
});
