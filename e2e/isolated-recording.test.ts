/*
 * Checks that recording a test runs the app against a separate database branch and leaves nothing
 * behind, whether the recording is stopped, the window reloaded or the host killed. A small server
 * stands in for the app and shows its database address and the signed-in user, so the preview
 * reveals which environment is active. The setup keeps a snapshot of the environment file and the
 * branches, and each test ends by comparing with it. Every recording needs the previous one to be
 * fully undone.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { beforeAll, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { getAppPort } from "#host/runner/servers/ports.ts";
import { writeFiles } from "#testing/files.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens, OAuthRelayService } from "#testing/services/oauth-relay.ts";
import { see, startJourney } from "./journey.ts";
import type { Studio } from "./studio.ts";

const neon = new NeonService();
const server = serveForTests(neon, new OAuthRelayService());
const journey = startJourney(() => ({
  env: server.env,
  settings: { neon: accountTokens() },
}));

/** Shows the database that it was started with, and who is signed in. */
const appServer = `
const database = /DATABASE_URL="?([^"\\n]*)/.exec(require("node:fs").readFileSync(".env.local", "utf8"))[1];
const port = process.argv.at(-1);
require("node:http").createServer(async (request, response) => {
  const user = /user=([^;]*)/.exec(request.headers.cookie)?.[1];
  if (request.url === "/api/auth/get-session") return response.end(JSON.stringify({ user }));
  if (request.url === "/api/auth/sign-in/email") {
    const { email } = await require("node:stream/consumers").json(request);
    return response.setHeader("set-cookie", "user=" + email + "; Path=/; HttpOnly; SameSite=Lax").end();
  }
  response.setHeader("content-type", "text/html");
  response.end("<head></head><h1>" + (user ?? "Nobody") + "</h1><code>" + database + "</code><button>Pay</button>");
}).listen(port, () => console.log("Local: http://localhost:" + port + "/"));
`;

let page: Page;
let app: Awaited<ReturnType<Studio["seedApp"]>>;
/**
 * The state before any recording; taken once and never changed afterwards.
 */
let real: ReturnType<typeof environment>;

/**
 * Looked up from the current page on every call, because the last test replaces the page.
 */
const frame = () => page.getByTestId("preview-iframe-element").contentFrame();
const button = (name: string) => page.getByRole("button", { name, exact: true });

function environment() {
  // The expression accepts the address with or without quotes and stops at a quote or a line end.
  // If the variable is absent, the address is empty.
  const envFile = readFileSync(join(app.folder, ".env.local"), "utf8");
  const database = /DATABASE_URL="?([^"\n]*)/.exec(envFile)?.[1] ?? "";
  return { envFile, database, branches: [...neon.branches.keys()] };
}

beforeAll(async () => {
  const { studio } = journey;
  app = await studio.seedApp("Shop");
  const appId = app.id;
  writeFiles(app.folder, { "server.cjs": appServer, "next.config.ts": "" });
  // Each recording restarts the app twice, which takes seconds through the package manager.
  const startCommand = `node server.cjs ${getAppPort(appId, studio.env)}`;
  // Installing does nothing, and the start command ends with the port because the server reads its
  // last argument.
  const commands = { installCommand: "true", startCommand, previewUrl: null };
  await studio.request(appContracts.updateAppCommands, { appId, ...commands });
  await studio.request(neonContracts.createProject, { appId, name: "shop" });
  await studio.request(appContracts.setTestingEnabled, { appId, enabled: true });
  // Has to follow the creation of the project and the switch for testing, so that their effects
  // count as the normal state.
  real = environment();
  page = await studio.open(`/chat?id=${app.chatId}`);
  await page.reload();
});

async function startRecording(): Promise<void> {
  // The app must show the normal database and nobody signed in before it starts; otherwise the
  // checks after the start would prove nothing.
  await see(frame().getByRole("code")).toHaveText(real.database);
  await see(frame().getByRole("heading")).toHaveText("Nobody");
  // Sends the sign-in service of the test branch to the local server, where the next script
  // accepts the new test user.
  server.script(/\/branches\/[^/]+\/auth$/, () =>
    Response.json({ base_url: `${server.url}/auth` }),
  );
  server.script(/\/auth\/sign-up\/email$/, () => Response.json({ token: "t" }));
  await button("Record test").click();
  await button("Clear and start recording").click();
  await page.getByText("Interact with your app").waitFor();
  // The address of the test user contains the app's id: for app 3 it begins with
  // "velkrin-studio-test+3-". The heading shows it only if the cookie reached the app.
  await see(frame().getByRole("heading")).toContainText(`velkrin-studio-test+${app.id}-`);
  await see(frame().getByRole("code")).not.toHaveText(real.database);
}

test("a Neon app is recorded signed in, on a test branch", async () => {
  await startRecording();
  await frame().getByRole("button", { name: "Pay" }).click();
  await button("Stop").click();
  // Signing in, opening the page and pressing Pay make the three steps that the discard button
  // counts below.
  await see(page.getByRole("list", { name: "Recorded steps" })).toContainText(/signIn.*goto.*Pay/);
  // Compared at once, without polling: when the steps are listed, the environment must already be
  // restored.
  expect(environment()).toEqual(real);
  await button("Discard this recording").click();
  await button("Discard 3 steps?").click();
});

test("a reload of the window ends its recording", async () => {
  await startRecording();
  await page.reload();
  await see(frame().getByRole("code")).toHaveText(real.database);
  // Nothing in the window tells when the clean-up is complete, so the comparison is repeated until
  // it holds.
  await expect.poll(environment).toEqual(real);
});

test("not even a killed host leaves the branch behind", async () => {
  const { studio } = journey;
  await startRecording();
  // This signal cannot be caught, so the host has no chance to clean up; the next launch has to
  // remove the branch.
  await studio.quit("SIGKILL");
  await studio.launch();
  await expect.poll(() => [...neon.branches.keys()]).toEqual(real.branches);
  // The old page ended with the killed application, so a new one is opened.
  page = await studio.open(`/chat?id=${app.chatId}`);
  await see(frame().getByRole("code")).toHaveText(real.database);
});
