import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Page } from "@playwright/test";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { writeFiles } from "#testing/files.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { NeonService } from "#testing/services/neon.ts";
import { OAuthRelayService } from "#testing/services/oauth-relay.ts";
import { SupabaseService } from "#testing/services/supabase.ts";
import { see, startJourney } from "./journey.ts";
import { openPreviewMode } from "./preview-modes.ts";

const [models, neon, supabase] = [new ModelService(), new NeonService(), new SupabaseService()];
const server = serveForTests(models, neon, supabase, new OAuthRelayService());
const journey = startJourney(() => ({
  env: server.env,
  settings: {
    selectedModel: { provider: "ollama", name: "qwen3" },
    defaultChatMode: "build",
    autoApproveChanges: true,
  },
  // The system's browser only notes the address that it is to open.
  prepare({ home, env }) {
    mkdirSync(join(home, "bin"));
    // The address is written to one file and then renamed, so "opened" appears with its full
    // content. The test polls for that name and could otherwise read an empty file.
    writeFileSync(join(home, "bin/xdg-open"), '#!/bin/sh\necho "$1" > ~/url && mv ~/url ~/opened', {
      mode: 0o755,
    });
    // Placed first in PATH, the script is found before a real xdg-open.
    env.PATH = join(home, "bin") + delimiter + env.PATH;
  },
}));

let page: Page;
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Gives "[]" if there has been no request, so a failed match shows a readable value.
 */
const prompts = () => JSON.stringify(models.mock.getLastRequest()?.body?.messages ?? []);
const sqlTag = (sql: string) =>
  `<velkrin-studio-execute-sql description="Notes">${sql}</velkrin-studio-execute-sql>`;

/** Follows the relay's page to its deep link, which a second launch hands to the host. */
async function signIn(provider: string): Promise<void> {
  const opened = join(journey.studio.home, "opened");
  await button(`Connect to ${provider}`).click();
  await button("Cancel sign-in").waitFor();
  // The browser script runs on its own, so its file may appear some time after the click.
  await expect.poll(() => existsSync(opened)).toBe(true);
  // The redirect leads to a deep link that fetch cannot follow, so it is stopped and its address
  // read from the header.
  const { headers } = await fetch(readFileSync(opened, "utf8"), { redirect: "manual" });
  // Without this, a later sign-in would find the old address at once.
  rmSync(opened);
  journey.studio.spawnHost([headers.get("Location") ?? ""]);
}

async function send(prompt: string, answer: string): Promise<void> {
  // The prompt is repeated in the answer, which gives each turn a text of its own to wait for.
  models.mock.onMessage(prompt, { content: `${answer}\nDone with: ${prompt}` });
  await page.getByRole("textbox", { name: "Message" }).fill(prompt);
  await page.getByRole("textbox", { name: "Message" }).press("Enter");
  await page.getByText(`Done with: ${prompt}`).waitFor();
  // The last words can be visible while the turn is still at work, for example on its tags. Later
  // steps need it finished.
  await button("Stop generating").waitFor({ state: "hidden" });
}

async function choose(field: string, option: string): Promise<void> {
  await page.getByRole("combobox", { name: field, exact: true }).click();
  await page.getByRole("option", { name: option }).click();
}

test("a Vite app gets Neon and a server, and its database follows an undo", async () => {
  const { studio } = journey;
  const app = await studio.seedApp("Notes");
  const envFile = () => readFileSync(join(app.folder, ".env.local"), "utf8");
  // The file exists before the connection, so the test can tell whether the user's own lines
  // survive both connecting and disconnecting.
  writeFiles(app.folder, { ".env.local": "# Mine\nTHEME=dark\n" });
  page = await studio.open(`/app-details?appId=${app.id}`);
  await signIn("Neon");
  await button("Create new project").click();
  await page.getByLabel("Project name").fill("notes-db");
  await page.getByLabel("Project name").press("Enter");
  await see(page.getByRole("combobox", { name: "Active branch" })).toContainText("development");
  // The variable has to be added after the existing lines, which keep their order and comment.
  expect(envFile()).toMatch(/^# Mine\nTHEME=dark\nDATABASE_URL=/);

  await studio.open(`/chat?id=${app.chatId}`);
  // The route tells only whether the variable is set, which is enough to prove that the server got
  // the app's environment.
  const route = `import { defineHandler } from "nitro";
export default defineHandler(() => ({ hasDatabase: Boolean(process.env.DATABASE_URL) }));`;
  await send(
    "Add a route",
    `<velkrin-studio-write path="server/routes/api/status.get.ts">${route}</velkrin-studio-write>`,
  );
  const frame = page.getByTestId("preview-iframe-element").contentFrame();
  await see(frame.getByRole("heading")).toHaveText("Welcome to Your Blank App");
  // The expression runs inside the preview, so the path goes to the app's own server. An error
  // becomes text instead of failing the test, and polling goes on while the server or the frame is
  // still restarting.
  const status = () =>
    frame.locator("body").evaluate("fetch('/api/status').then((r) => r.text())").catch(String);
  await expect.poll(status).toMatch(/"hasDatabase": ?true/);

  // The branch is read once, so the queries before and after the undo look at the same one.
  const { neonActiveBranchId } = await studio.request(appContracts.getApp, app.id);
  const tables = () =>
    neon.query(
      neonActiveBranchId ?? "",
      "select tablename from pg_tables where schemaname = 'public'",
    );
  const file = '<velkrin-studio-write path="src/notes.ts">export {};</velkrin-studio-write>';
  // The SQL goes along with a file change in one answer, and the undo has to take back the table
  // as well as that turn's version.
  await send(
    "Store notes",
    sqlTag("create table notes (body text); insert into notes values ('a');") + file,
  );
  await expect.poll(tables).toEqual([{ tablename: "notes" }]);
  await button("Undo").click();
  await expect.poll(tables).toEqual([]);

  await openPreviewMode(page, "configure");
  await button("Add Environment Variable").click();
  await page.getByLabel("Key", { exact: true }).fill("MODE");
  await page.getByLabel("Value").fill("a b");
  await page.getByLabel("Value").press("Enter");
  // The new variable is listed by now, so the check for the password below does not pass merely
  // because the view is still empty.
  await button("Show MODE").waitFor();
  await page.getByText("neon-password").waitFor({ state: "hidden" });
  await button("Disconnect project").click();
  await page.getByRole("dialog").getByRole("button", { name: "Disconnect project" }).click();
  // Disconnecting may leave a switch set to false in the file. That line is cut out before
  // comparing, so the rest can be matched exactly.
  const withoutSwitch = () => envFile().replace(/^VELKRIN\w+=false\n/m, "");
  // The database address is gone, while the user's lines and the new variable remain. The value
  // contains a space and is therefore stored in quotes.
  await expect.poll(withoutSwitch).toBe('# Mine\nTHEME=dark\nMODE="a b"\n');

  await studio.open(`/app-details?appId=${app.id}&provider=neon`);
  await button("Disconnect from Neon").click();
  await page.getByRole("dialog").getByRole("button", { name: "Disconnect from Neon" }).click();
  await button("Connect to Neon").waitFor();
  // Disconnecting the project left the account connected; this second step must clear it from the
  // settings too.
  expect((await studio.request(settingsContracts.getUserSettings, undefined)).neon).toBeUndefined();
  expect(studio.log()).not.toMatch(/neon-password|valid-/);
});

test("an app on Supabase gets its schema and functions, and shows their logs", async () => {
  const { studio } = journey;
  const project = await supabase.addProject("Shop");
  // The table exists before the app is connected, so its name can reach the model only by way of
  // the project's schema.
  await supabase.query(project, "create table customers (email text)");
  const app = await studio.seedApp("Shop");
  page = await studio.open(`/app-details?appId=${app.id}`);
  await signIn("Supabase");
  await page.getByText("ann@example.com").waitFor();
  await choose("Project", "Shop");
  await see(page.getByRole("combobox", { name: "Database branch" })).toHaveText("main (Default)");

  await studio.open(`/chat?id=${app.chatId}`);
  const write = (path: string, text: string) =>
    `<velkrin-studio-write path="supabase/functions/${path}">${text}</velkrin-studio-write>`;
  await send(
    "Send mail",
    sqlTag("create table mails ()") +
      write("_shared/text.ts", "export {};") +
      write("mail/index.ts", 'import "../_shared/text.ts";'),
  );
  // JSON escapes line breaks, so the request is a single line and the pattern can span from the
  // key to the table name.
  expect(prompts()).toMatch(/sb_publishable_local.*customers/);
  // The function imports from _shared, but that folder must not be deployed as a function of its
  // own.
  await expect.poll(() => [...project.functions.keys()]).toEqual(["mail"]);
  // A table without columns is valid in Postgres. The empty result shows that it exists and can be
  // queried.
  expect(await supabase.query(project, "select * from mails")).toEqual([]);
  await page.getByText("System Messages").click();
  await page.getByText("All Types").click();
  await page.getByRole("option", { name: /edge/i }).click();
  // The entry is logged after the filter was chosen, so it has to arrive in a view that is already
  // open.
  project.log("[mail] Sent the welcome mail");
  await page.getByText("Sent the welcome mail").first().waitFor();

  await studio.open(`/app-details?appId=${app.id}`);
  await button("Disconnect project").click();
  await button("Disconnect").click();
  await button("Connect to Supabase").waitFor();
  expect(studio.log()).not.toMatch(/valid-|sb_secret|fell back to all/);
});
