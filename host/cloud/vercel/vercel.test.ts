/*
 * Tests the Vercel features end to end: requests go through the test window to the real handlers,
 * while simulated Vercel and Neon services answer the network calls. Services, server and host are
 * shared by the tests, and the server is reset and the user signed in again before each one.
 * Failures are staged with server.script, which answers matching requests in place of the service.
 * The last tests call the origin and framework helpers directly.
 */
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { vercelContracts as contracts } from "#bridge/contracts/vercel.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { loadApp, updateApp } from "#host/apps/app-records.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { hang } from "#testing/services/server.ts";
import { VercelService, vercelToken } from "#testing/services/vercel.ts";
import { detectVercelFramework } from "./framework.ts";
import { newTrustedDomainOrigins } from "./trusted-domains.ts";

const vercel = new VercelService();
const neon = new NeonService();
const server = serveForTests(vercel, neon);
const host = startTestHost();
const { window } = host;

beforeEach(() => {
  server.reset();
  // Signed in to both services, so that a test about a missing token has to remove it first.
  writeSettings({ vercelAccessToken: { value: vercelToken }, neon: accountTokens() });
});

/**
 * The branch isn't "main", so a deployment that ignored the app's branch would be noticed.
 */
const repository = { githubOrg: "ann", githubRepo: "shop", githubBranch: "live" };
/**
 * A function, since the body of a Response can be read only once.
 */
const serverError = () => new Response("Try later", { status: 500 });

async function variablesOf(project: string) {
  const { envs } = await vercel.call<{ envs: { key: string; value: string; target: string[] }[] }>(
    `/v10/projects/${project}/env?decrypt=true`,
  );
  // Variables of the same key collapse into one, the last listed. A test that has a key for two
  // targets must keep that in mind.
  return Object.fromEntries(envs.map(({ key, value, target }) => [key, { value, target }]));
}

async function addNeonApp() {
  const production = await neon.addProject("Shop");
  const development = await neon.addBranch(production, "development");
  // The configuration file marks the app as Next.js, without which the cookie secret would not be
  // among its variables.
  const { id: appId } = host.addApp(
    { "next.config.ts": "" },
    {
      ...repository,
      neonProjectId: production.project_id,
      neonDevelopmentBranchId: development.id,
    },
  );
  return { appId, production, development };
}

test("stores a token only when Vercel accepts it", async () => {
  writeSettings({ vercelAccessToken: undefined });
  const save = (token: string) => window.request(contracts.saveToken, { token });
  await expect(save(" ")).rejects.toThrow("Access token is required.");
  await expect(save("wrong")).rejects.toThrow("Failed to save access token: Invalid access token.");
  // Shows that neither refused token was stored.
  await expect(window.request(contracts.listProjects, undefined)).rejects.toThrow(
    "Not authenticated",
  );
  // When Vercel itself fails, its error is passed on instead of calling the token invalid.
  server.script(/user/, serverError);
  await expect(save(vercelToken)).rejects.toThrow(/500 .*Try later/);

  // Spaces and line breaks around a pasted token are dropped before it is stored.
  await save(`  ${vercelToken}\n`);
  expect(readSettings().vercelAccessToken?.value).toBe(vercelToken);
});

test("creates a project, deploys the app's branch, and keeps the production address", async () => {
  const { id: appId } = host.addApp({ "vite.config.ts": "" }, repository);
  const isAvailable = async (name: string) =>
    (await window.request(contracts.isProjectAvailable, { name })).available;
  // No Neon project means no sync, and so no warning to return.
  expect(await window.request(contracts.createProject, { appId, name: "My Shop" })).toBeUndefined();
  // "MyShop" leads to the same slug as "My Shop" and is taken, while "shop" is free although
  // "my-shop" contains it.
  expect([await isAvailable("MyShop"), await isAvailable("shop")]).toEqual([false, true]);
  expect(await window.request(contracts.listProjects, undefined)).toMatchObject([
    { name: "my-shop", framework: "vite" },
  ]);
  expect(server.requests.find(({ path }) => path.includes("/v13/"))?.body).toContain(
    '"ref":"live"',
  );
  expect(await window.request(appContracts.getApp, appId)).toMatchObject({
    vercelTeamSlug: vercel.defaultTeam.slug,
    vercelDeploymentUrl: "https://my-shop.vercel.app",
  });

  const liveUrl = async () =>
    (await window.request(appContracts.getApp, appId)).vercelDeploymentUrl;
  const [deployment] = await window.request(contracts.getDeployments, { appId });
  // The stored address is still a production domain, so it stays.
  expect(await liveUrl()).toBe("https://my-shop.vercel.app");
  // As earlier versions stored it: the address of a deployment, which asks visitors to log in.
  updateApp(appId, { vercelDeploymentUrl: `https://${deployment?.url}` });
  // Taken before the request, so that only the invalidations it causes are compared below.
  const { currentEpoch } = queryInvalidationBus;
  await window.request(contracts.getDeployments, { appId });
  expect(await liveUrl()).toBe("https://my-shop.vercel.app");
  const { invalidations } = queryInvalidationBus.synchronize(currentEpoch);
  // Exactly one, for the replaced address. The listing before it changed nothing.
  expect(invalidations).toEqual([{ epoch: currentEpoch + 1, scopes: [{ family: "apps" }] }]);

  await window.request(contracts.disconnect, { appId });
  await expect(window.request(contracts.getDeployments, { appId })).rejects.toThrow("not linked");
  const connect = (projectId: string) =>
    window.request(contracts.connectExistingProject, { appId, projectId });
  await expect(connect("other")).rejects.toThrow("Project not found.");
  // This time the project is found by its name, not its id.
  await connect("my-shop");
  // The same deployment as before, so disconnecting left the project on Vercel untouched.
  expect(await window.request(contracts.getDeployments, { appId })).toEqual([deployment]);
});

test("links a project whose address can't be read yet", async () => {
  const { id: appId } = host.addApp({}, repository);
  server.script(/domains$/, serverError);
  await window.request(contracts.createProject, { appId, name: "addressless" });
  // The first failure is used up by the creation, so connecting needs one of its own.
  server.script(/domains$/, serverError);
  await window.request(contracts.connectExistingProject, { appId, projectId: "addressless" });
  expect(loadApp(appId).vercelDeploymentUrl).toBeNull();
  // The first deployment is live by now, so listing the deployments finds the address that was
  // missing.
  await window.request(contracts.getDeployments, { appId });
  expect(loadApp(appId).vercelDeploymentUrl).toBe("https://addressless.vercel.app");
});

test("offers the projects of all teams and pages, and links one of another team", async () => {
  // With two projects to a page, the five below are complete only if the following pages are read
  // too.
  vercel.largestPage = 2;
  const name = (index: number) => `other-${index}`;
  for (const index of [1, 2, 3, 4, 5])
    await vercel.call("/v11/projects", { name: name(index) }, vercel.otherTeam);
  // Puts a team that the service doesn't know in front of the real ones. Its projects can't be
  // listed, which must not hide those of the others.
  server.script(/teams$/, async (request) => {
    const response = await vercel.respond(request, "/v2/teams");
    const { teams } = (await response.json()) as { teams: object[] };
    return Response.json({ teams: [{ id: "team_sso", name: "Needs SAML" }, ...teams] });
  });
  const listed = await window.request(contracts.listProjects, undefined);
  const ofOther = listed.filter(({ teamName }) => teamName === vercel.otherTeam.slug);
  expect(ofOther.map((project) => project.name).toSorted()).toEqual([1, 2, 3, 4, 5].map(name));
  // A project that appears in more than one list is offered once.
  expect(new Set(listed.map(({ id }) => id)).size).toBe(listed.length);

  const { id: appId } = host.addApp();
  const projectId = ofOther[4]?.id ?? "";
  await window.request(contracts.connectExistingProject, { appId, projectId });
  // The project has never been deployed, which is also why its address is null below.
  expect(await window.request(contracts.getDeployments, { appId })).toEqual([]);
  expect(loadApp(appId)).toMatchObject({
    vercelTeamId: vercel.otherTeam.id,
    vercelDeploymentUrl: null,
  });
});

test("links a project that belongs to no team", async () => {
  const team = vercel.defaultTeam;
  // Without a team, the new project's account id doesn't begin with "team_", so teamIdOf gives
  // undefined.
  vercel.defaultTeam = { id: "", slug: "" };
  // The service is shared, so its team has to come back even if the test fails.
  onTestFinished(() => void (vercel.defaultTeam = team));
  const { id: projectId } = await vercel.call<{ id: string }>("/v11/projects", { name: "own" });
  const { id: appId } = host.addApp();
  await window.request(contracts.connectExistingProject, { appId, projectId });
  expect(await window.request(contracts.getDeployments, { appId })).toEqual([]);
  // The team is stored as null, and the deployments above were found without one.
  expect(loadApp(appId)).toMatchObject({ vercelProjectId: projectId, vercelTeamId: null });
});

test("leaves the app unlinked when the project is refused, and linked when only the rest fails", async () => {
  const { appId } = await addNeonApp();
  const create = () => window.request(contracts.createProject, { appId, name: "troubled" });
  server.script(/v11\/projects/, serverError);
  await expect(create()).rejects.toThrow("500 Internal Server Error - Try later");
  const error = { message: "Install our app.", link: "https://github.com/apps/vercel" };
  // A refusal with a link must show it after the message, since the user has to follow it.
  server.script(/v11\/projects/, () => Response.json({ error }, { status: 400 }));
  await expect(create()).rejects.toThrow(`Bad Request - ${error.message} ${error.link}`);
  // Two refused attempts have left no link in the record.
  expect((await window.request(appContracts.getApp, appId)).vercelProjectId).toBeNull();

  // Meant for one request each: writing the variables, the first deployment, and looking up the
  // team when the app is read.
  server.script(/\/env$|v13\/deployments|v2\/teams\//, serverError, { times: 3 });
  // Creation still succeeds. The failed variables are reported, while the failed deployment is
  // only logged.
  expect((await create())?.syncWarning).toMatch(
    /can't reach its database yet\. Failed to push environment variables to Vercel: /,
  );
  expect(await window.request(appContracts.getApp, appId)).toMatchObject({
    vercelProjectName: "troubled",
    vercelTeamSlug: null,
  });
});

test("syncs the variables and trusted domains of a Neon branch, and removes only its own", async () => {
  const { appId, production, development } = await addNeonApp();
  const envKeys = ["DATABASE_URL", "NEON_AUTH_BASE_URL", "NEON_AUTH_COOKIE_SECRET"];
  // The preview works before there is a Vercel project, as it takes the keys from the Neon branch.
  expect(await window.request(contracts.getSyncPreview, { appId })).toMatchObject({
    branchType: "production",
    envKeys,
  });

  expect(await window.request(contracts.createProject, { appId, name: "synced" })).toBeUndefined();
  expect(Object.keys(await variablesOf("synced")).toSorted()).toEqual(envKeys);
  // The address reaches the sync twice, as the new project's URL and in its list of domains, and
  // is trusted once.
  expect(production.domains).toEqual(["https://synced.vercel.app"]);

  // Names the development branch explicitly, where creating the project synced the production one.
  const sync = () => window.request(contracts.syncNeonConfig, { appId, branchType: "development" });
  // Fails the adding of a domain once. The variables are pushed regardless, and the next sync
  // makes up for the domain.
  server.script(/POST .*auth\/domains/, serverError);
  expect(await sync()).toMatchObject({
    envPushed: true,
    domainsAdded: [],
    warning: expect.stringContaining("Failed to update Neon trusted domains"),
  });
  expect(await sync()).toEqual({
    envPushed: true,
    domainsAdded: ["https://synced.vercel.app"],
    skipped: [],
  });
  // The development database has replaced the production one, but the target is still production.
  expect((await variablesOf("synced")).DATABASE_URL).toEqual({
    value: neon.connectionUri(development),
    target: ["production"],
  });

  // The value "1" is no Neon address, so a DATABASE_URL added this way counts as the site's own.
  const addOwn = (key: string, target: string) =>
    vercel.call("/v10/projects/synced/env", {
      key,
      target: [target],
      value: "1",
      type: "encrypted",
    });
  await addOwn("OWN", "production");
  await addOwn("DATABASE_URL", "preview");
  const remove = () => window.request(contracts.removeNeonEnvVars, { appId });
  expect((await remove()).removedKeys.toSorted()).toEqual(envKeys);
  expect((await variablesOf("synced")).DATABASE_URL?.target).toEqual(["preview"]);
  // What remains is OWN, whose key no sync writes, and the DATABASE_URL for previews.
  expect(Object.keys(await variablesOf("synced"))).toHaveLength(2);
  await addOwn("DATABASE_URL", "production");
  // Now the key and target match but the value doesn't, so the variable stays, without a warning.
  expect(await remove()).toEqual({ removedKeys: [] });
  // An answer without a value leaves open whose database it is, so the variable is kept and a
  // warning says why.
  server.script(/GET .*\/env\/[^/]+$/, () => Response.json({ type: "sensitive" }));
  expect((await remove()).warning).toContain("Vercel hides its value");
});

test("reports a refusal without the value that Vercel repeats in it", async () => {
  const { appId } = await addNeonApp();
  await window.request(contracts.createProject, { appId, name: "refused" });
  const error = { message: "It exists.", value: "neon-password" };
  server.script(/\/env$/, () => Response.json({ error }, { status: 400 }));
  // The same refusal within a successful response. The two scripted answers serve the two rounds
  // of the loop in turn.
  server.script(/\/env$/, () => Response.json({ failed: [{ error }] }, { status: 201 }));
  for (const status of ["Failed to write variables: 400 Bad Request - ", ""]) {
    // Comparing the whole text ensures that "neon-password" appears nowhere in the warning.
    expect(await window.request(contracts.syncNeonConfig, { appId })).toMatchObject({
      envPushed: false,
      warning: `Failed to push environment variables to Vercel: ${status}It exists.`,
    });
  }
});

test("opens a linked app while Vercel hangs", async () => {
  const { id } = host.addApp(undefined, { vercelTeamId: vercel.defaultTeam.id });
  // The request never gets an answer, so reading the app must do without the team's slug instead
  // of waiting.
  server.script(/v2\/teams/, hang);
  expect((await window.request(appContracts.getApp, id)).vercelTeamSlug).toBeNull();
});

test("trusts each new origin once, and no wildcard", () => {
  const candidates = ["HTTP://Known.app/path", "*.shop.app", " ", "new.app", "https://new.app/?a"];
  expect(newTrustedDomainOrigins(["known.app"], candidates)).toEqual(["https://new.app"]);
});

// In turn: next comes before vite in the presets, a configuration file beats a dependency, vite
// comes before vue even as a development dependency, and a broken package.json gives no preset
// instead of an error.
test.each([
  [{ "vite.config.ts": "", "next.config.mjs": "" }, "nextjs"],
  [{ "svelte.config.js": "", "package.json": '{"dependencies":{"next":"1"}}' }, "svelte"],
  [{ "package.json": '{"dependencies":{"vue":"3"},"devDependencies":{"vite":"8"}}' }, "vite"],
  [{ "package.json": "{" }, undefined],
])("detects the framework of %j", async (files, preset) => {
  expect(await detectVercelFramework(host.addApp(files).folder)).toBe(preset);
});
