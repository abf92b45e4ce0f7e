/*
 * Renders the publish panel in a browser against a fake host and checks what the user sees and
 * what is requested. Each test opens the panel through openPanel, sets the host's answers for the
 * contracts it touches, then presses buttons and reads texts. An answer can be replaced in
 * mid-test, which is how a refusal is followed by a success. The tests share one host, so
 * openPanel clears the recorded requests; take returns the requests of a contract and removes them
 * from the record.
 */
import "#ui/styles/base.css";
import { createStore } from "jotai";
import { expect, test } from "vitest";
import { type AppDetails, appContracts } from "#bridge/contracts/app.ts";
import { type MigrationPreview, migrationContracts } from "#bridge/contracts/migration.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { vercelContracts } from "#bridge/contracts/vercel.ts";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { TestMachineHost } from "#ui/machines/test-support/test-machine-host.ts";
import { gitHubOpsWindowMachine } from "#bridge/shared/machines/github-ops.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { PublishPanel } from "./publish-panel.tsx";

const host = new TestHost();
/**
 * Returns an answer and not a promise, so the rejection arises when the host is asked. A promise
 * rejected up front could count as unhandled before anything awaits it.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message));
/**
 * Linked to a project, with a development branch but no active branch, so the panel offers the
 * choice between the databases.
 */
const onNeon = { neonProjectId: "project", neonDevelopmentBranchId: "development" };

/**
 * The id of each branch equals its type, so a test can make production the active branch by
 * setting neonActiveBranchId to "production".
 */
const project = () => ({
  projectId: "project",
  projectName: "Shop",
  orgId: "org",
  branches: (["production", "development"] as const).map((type) => ({
    type,
    branchId: type,
    branchName: type,
    lastUpdated: "",
  })),
});

async function openPanel(
  fields: Partial<AppDetails>,
  getProject: () => ReturnType<typeof project> | Promise<never> = project,
) {
  // The cast allows a record with few fields; a test passes those that matter to it.
  const app = { id: 1, name: "My Shop", files: [], ...fields } as AppDetails;
  // Emptied in place, because the host keeps this array. Answers are not cleared here, so a test
  // may set one before it opens the panel.
  host.requests.length = 0;
  host.answer(appContracts.getApp, () => app);
  host.answer(settingsContracts.getUserSettings, () => ({
    ...defaultUserSettings(""),
    vercelAccessToken: { value: "token" },
  }));
  host.answer(neonContracts.getProject, getProject);
  const store = createStore();
  store.set(selectedAppIdAtom, app.id);
  // The GitHub machine reports itself as unavailable, which satisfies the provider without any
  // GitHub state to simulate.
  const machines = new TestMachineHost(() =>
    gitHubOpsWindowMachine.remote.unavailableSnapshot({ appId: 1 }),
  );
  const { screen } = await renderWithToasts(
    () => (
      <RemoteMachineProvider connection={machines}>
        <PublishPanel />
      </RemoteMachineProvider>
    ),
    { store },
  );
  return {
    screen,
    store,
    button: (name: string | RegExp) => screen.getByRole("button", { name, exact: true }),
    // Takes the first match, since the same text may be on screen more than once.
    shows: (text: string | RegExp) => expect.element(screen.getByText(text).first()).toBeVisible(),
  };
}

test("a pick shows before the host has stored it, and is taken back when it refuses", async () => {
  const { button, shows } = await openPanel(onNeon);
  // Left unsettled at first, so whatever appears after the click cannot come from a stored answer.
  const stored = Promise.withResolvers<never>();
  host.answer(neonContracts.setSelectedDatabaseBranchType, () => stored.promise);
  await button(/^Production/).click();
  await button("Continue").click();
  await expect.element(button("Migrate to production")).toBeVisible();

  stored.reject(new Error("A recording holds the app"));
  await shows("Failed to save the choice of database: A recording holds the app");
  // The question is back, which shows that the pick was undone and not just reported as failed.
  await shows("Which database should your published app use?");
});

test("a project that Neon refuses to show is asked for again only on request", async () => {
  const { button, shows } = await openPanel(
    { ...onNeon, selectedDatabaseBranchType: "production" },
    refuse("Neon is not available"),
  );
  await shows("Failed to load branches: Neon is not available");
  // Exactly one request, so the failure was not retried by itself. As take has emptied the record,
  // the count after pressing Retry starts from zero and is one again.
  expect(host.take(neonContracts.getProject)).toHaveLength(1);
  await button("Retry").click();
  await expect.poll(() => host.take(neonContracts.getProject)).toHaveLength(1);
});

test("an app on the production branch has no choice, and its secrets are masked again on closing", async () => {
  // The stored choice contradicts the active branch on purpose: the sync request further down must
  // name production.
  const { screen, button, shows } = await openPanel({
    ...onNeon,
    neonActiveBranchId: "production",
    selectedDatabaseBranchType: "development",
    vercelProjectId: "prj",
  });
  // The call itself succeeds, but envPushed is false. The panel has to report that as a failure.
  host.answer(vercelContracts.syncNeonConfig, () => ({
    envPushed: false,
    domainsAdded: [],
    skipped: [],
  }));
  await button("Sync to Vercel").click();
  await shows("Failed to copy the variables to Vercel");
  expect(host.take(vercelContracts.syncNeonConfig)).toEqual([
    { appId: 1, branchType: "production" },
  ]);

  // A second sync, now with the variables pushed, leads to the hint that the live site needs a
  // deployment and to the button for it.
  host.answer(vercelContracts.syncNeonConfig, () => ({
    envPushed: true,
    domainsAdded: [],
    skipped: [],
  }));
  host.answer(vercelContracts.deploy, () => undefined);
  await button("Sync to Vercel").click();
  await shows(/Until then the live site keeps its old database/);
  await button("Deploy now").click();
  await shows(/^Deployment started/);

  host.answer(neonContracts.getBranchEnvVars, () => ({ databaseUrl: "postgres://secret" }));
  // Nothing has been requested while the list was closed.
  expect(host.take(neonContracts.getBranchEnvVars)).toEqual([]);
  // A locator is looked up anew at each use, so it can be made before the field exists and still
  // finds the remounted one.
  const field = screen.getByLabelText("DATABASE_URL", { exact: true });
  await button("Environment variables").click();
  await button("Show DATABASE_URL").click();
  await expect.element(field).toHaveAttribute("type", "text");
  // The first click closes the list and the second opens it again. The value was revealed before,
  // so type "password" shows that closing masked it.
  await button("Environment variables").click();
  await button("Environment variables").click();
  await expect.element(field).toHaveAttribute("type", "password");
});

/**
 * A plan with one statement and nothing to warn about, so the review needs just a plain Continue.
 * Tests with riskier plans spread it and override fields.
 */
const harmlessPlan: MigrationPreview = {
  migrationId: crypto.randomUUID(),
  statements: ["CREATE TABLE a ()"],
  committedFirst: 0,
  effects: [],
  activatesSignIn: false,
  outdatesPublishedApp: false,
  notes: [],
  hasDataLoss: false,
  warningReasons: [],
  destructiveStatements: [],
};

// Each string is both the title of a case and the text expected at its end: the first is used as
// the message of a rejection, the second is what the panel says after a success.
test.for(["The tables are in use", "The production schema is up to date."])(
  "whoever leaves while production is migrated learns of its end: %s",
  async (end) => {
    const { screen, store, button, shows } = await openPanel({
      ...onNeon,
      selectedDatabaseBranchType: "production",
    });
    // Keeps the migration running until the test settles it, so the user can leave in between.
    const migrated = Promise.withResolvers<{ success: true; notes: string[] }>();
    host.answer(migrationContracts.preview, () => harmlessPlan);
    host.answer(migrationContracts.migrate, () => migrated.promise);
    // The first press asks for a plan, Continue leaves the review, and the last press, on a button
    // with the same name, sends the migration.
    await button("Migrate to production").click();
    await button("Continue").click();
    await button("Migrate to production").click();
    await shows("Migrating...");
    // Deselecting the app takes the panel's content away while the request is still open. The next
    // line waits for that, so the outcome arrives when no panel shows it.
    store.set(selectedAppIdAtom, null);
    await expect.element(screen.getByText("Migrating...")).not.toBeInTheDocument();
    if (end.startsWith("The tables")) migrated.reject(new Error(end));
    else migrated.resolve({ success: true, notes: [] });
    // Counts the places that show the outcome. One appears while no app is selected, and selecting
    // the app again adds a second, so the outcome must outlive the unmounted panel.
    const ends = () => screen.getByText(end).elements().length;
    await expect.poll(ends).toBe(1);
    store.set(selectedAppIdAtom, 1);
    await expect.poll(ends).toBe(2);
  },
);

test("only what production still needs stays after a migration", async () => {
  const { screen, button, shows } = await openPanel({
    ...onNeon,
    selectedDatabaseBranchType: "production",
  });
  host.answer(migrationContracts.preview, () => harmlessPlan);
  host.answer(migrationContracts.migrate, () => ({ success: true, notes: ["Run UPDATE a"] }));
  await button("Migrate to production").click();
  await button("Continue").click();
  await button("Migrate to production").click();
  // The message is expected to appear and then to vanish without a click, whereas the note about
  // the remaining statement must still be there afterwards.
  const upToDate = screen.getByText("The production schema is up to date.");
  await expect.element(upToDate).toBeVisible();
  await expect.element(upToDate).not.toBeInTheDocument();
  await shows("Run UPDATE a");
});

test("a migration is planned anew at each press, and only the reviewed plan is sent", async () => {
  const { screen, button, shows } = await openPanel({
    ...onNeon,
    selectedDatabaseBranchType: "production",
  });
  // The first plan fails. Retry below must therefore ask again, as the new answer is set only
  // after this failure is shown.
  host.answer(migrationContracts.preview, refuse("No tables"));
  await button("Migrate to production").click();
  await shows("No tables");

  // The indexes refer to statements: committedFirst of 1 covers "CREATE TABLE a ()", and the
  // destructive index 1 is "DROP TABLE b". Of the two conversions one is known and one is not, and
  // an example value of null has to be shown as an empty value.
  const preview: MigrationPreview = {
    ...harmlessPlan,
    statements: ["CREATE TABLE a ()", "DROP TABLE b"],
    committedFirst: 1,
    effects: [
      { kind: "drops", object: '"b"', rows: 2 },
      { kind: "converts", object: '"price" of "a"', isKnown: true, examples: [["30.00", "3000"]] },
      { kind: "converts", object: '"paid" of "a"', isKnown: false, examples: [["true", null]] },
    ],
    activatesSignIn: true,
    outdatesPublishedApp: true,
    hasDataLoss: true,
    warningReasons: ["drop_table"],
    destructiveStatements: [{ index: 1, reason: "drop_table" }],
  };
  host.answer(migrationContracts.preview, () => preview);
  host.answer(migrationContracts.migrate, refuse("The production database changed"));
  await button("Retry").click();
  await shows('"b" is dropped: 2 rows have something in it.');
  await shows('"price" of "a": 30.00 becomes 3000');
  await shows('"paid" of "a": true becomes an empty value');
  // Disabled until the checkbox about the converted values is ticked. The later click on this
  // button waits for it to be enabled, so it also checks that ticking works.
  await expect.element(button("I understand, continue")).toBeDisabled();
  await screen.getByRole("checkbox", { name: "These values are right" }).click();
  await shows(/^Sign-in with Neon Auth is activated on production first/);
  await shows(/^The first statement runs on its own/);
  await shows(/^The published app may fail wherever/);
  // Finds the list item around each warning mark. The result must be the one destructive
  // statement, so the harmless CREATE TABLE carries no mark.
  const marks = screen.getByRole("img", { name: "May lose data" }).elements();
  expect(marks.map((mark) => mark.closest("li")?.textContent)).toEqual(["DROP TABLE b"]);
  await button("I understand, continue").click();
  await button("I understand, migrate to production").click();
  await shows("The production database changed");
  // The request carries the id of the reviewed plan and none of its statements, so the host can
  // match it to what the user saw.
  expect(host.take(migrationContracts.migrate)).toEqual([
    { appId: 1, migrationId: preview.migrationId },
  ]);

  // A plan without statements leaves nothing to confirm, even though its other fields still carry
  // warnings. Planning again also clears the error of the failed migration.
  host.answer(migrationContracts.preview, () => ({ ...preview, statements: [] }));
  await button("Migrate to production").click();
  await shows("Development and production already have the same schema.");
  await expect.element(button("I understand, continue")).not.toBeInTheDocument();
  await expect.element(screen.getByText("The production database changed")).not.toBeInTheDocument();
});

test("a taken name blocks a new Vercel project, and an existing one can be linked", async () => {
  // Set before the panel opens, so the first request for the variable names already finds this
  // answer.
  host.answer(miscContracts.getAppEnvVars, () => ["STRIPE_SECRET_KEY"]);
  const { screen, button, shows } = await openPanel({ githubOrg: "ann", githubRepo: "shop" });
  host.answer(vercelContracts.isProjectAvailable, () => ({ available: false }));
  // The suggested name is derived from the app's name: "My Shop" becomes "my-shop".
  await expect.element(screen.getByLabelText("Project Name")).toHaveValue("my-shop");
  await shows("The published app will lack these variables");
  await shows("STRIPE_SECRET_KEY");
  await screen.getByLabelText("Project Name").fill("taken");
  await shows("Project name is not available.");
  await expect.element(button("Create Project")).toBeDisabled();
  // The one recorded check is for the typed name, so the suggested "my-shop" was not looked up.
  expect(host.take(vercelContracts.isProjectAvailable)).toEqual([{ name: "taken" }]);

  host.answer(vercelContracts.listProjects, () => [
    { id: "prj", name: "taken", framework: "vite" },
  ]);
  host.answer(vercelContracts.connectExistingProject, refuse("Project not found."));
  await screen.getByText("Connect to existing project").click();
  await screen.getByRole("combobox", { name: "Select Project" }).click();
  // The option shows the name with its framework, but the request below must carry the id "prj".
  await screen.getByRole("option", { name: "taken (vite)" }).click();
  await button("Connect to Project").click();
  await shows("Project not found.");
  expect(host.take(vercelContracts.connectExistingProject)).toEqual([
    { appId: 1, projectId: "prj" },
  ]);
});

test("a project whose first deployment was refused shows no address, and deploys on request", async () => {
  host.answer(vercelContracts.getDeployments, () => []);
  const { screen, button, shows } = await openPanel({
    githubOrg: "ann",
    githubRepo: "shop",
    vercelProjectId: "prj",
    vercelDeploymentUrl: "https://shop.vercel.app",
  });
  // The app record does have an address, yet with no deployments it must stay hidden, as nothing
  // can be reached there.
  await shows("Nothing has been deployed yet.");
  await expect.element(screen.getByText("https://shop.vercel.app")).not.toBeInTheDocument();

  // Deploying also changes what getDeployments answers from then on, as a real host would. The
  // queued entry can thus appear only if the panel asks for the list again after the press.
  host.answer(vercelContracts.deploy, () => {
    const states = { state: "QUEUED", readyState: "QUEUED", target: "production" };
    const deployment = { uid: "dpl", url: "shop-1.vercel.app", createdAt: 0, ...states };
    host.answer(vercelContracts.getDeployments, () => [deployment]);
  });
  await button("Deploy now").click();
  await shows("QUEUED");
  // The address from the app record is now shown, although the deployment is still queued and has
  // another url.
  await shows("https://shop.vercel.app");
});

// Without neonDevelopmentBranchId the app is linked but has no development branch, and
// payload.config.ts among its files brings up the button for generating a migration.
test("a Quayside app without a branch generates its own migration", async () => {
  const { button, shows } = await openPanel({
    neonProjectId: "project",
    files: ["payload.config.ts"],
  });
  host.answer(miscContracts.quaysideMigrateCreate, refuse("No changes were found."));
  await button("Generate database migration").click();
  // The host's message is shown with the prefix "Error: ", as an Error turns into text.
  await shows("Error: No changes were found.");
});
