import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect as expectPage } from "@playwright/test";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { writeFiles } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens, OAuthRelayService } from "#testing/services/oauth-relay.ts";
import { startJourney } from "./journey.ts";

const neon = new NeonService();
const server = serveForTests(neon, new OAuthRelayService());
const journey = startJourney(() => ({ env: server.env }));
const see = expectPage.configure({ timeout: 60_000 });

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

test("a Neon app is recorded signed in on a test branch, which not even a killed host leaves behind", async () => {
  const { studio } = journey;
  await studio.seedSettings({ neon: accountTokens() });
  const { id: appId, chatId, folder } = await studio.seedApp("Shop");
  const read = (file: string) => readFileSync(join(folder, file), "utf8");
  const manifest = read("package.json").replace(/"dev": ".*"/, '"dev": "node server.cjs"');
  writeFiles(folder, { "server.cjs": appServer, "next.config.ts": "", "package.json": manifest });
  await studio.request(neonContracts.createProject, { appId, name: "shop" });
  await studio.request(appContracts.setTestingEnabled, { appId, enabled: true });
  const realEnv = read(".env.local");
  const realBranches = [...neon.branches.keys()];
  const realDatabase = /DATABASE_URL="?([^"\n]*)/.exec(realEnv)?.[1] ?? "";

  const page = await studio.open(`/chat?id=${chatId}`);
  await page.reload();
  const frame = page.getByTestId("preview-iframe-element").contentFrame();
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  async function startRecording(): Promise<void> {
    await see(frame.getByRole("code")).toHaveText(realDatabase);
    await see(frame.getByRole("heading")).toHaveText("Nobody");
    server.script(/\/branches\/[^/]+\/auth$/, () =>
      Response.json({ base_url: `${server.url}/auth` }),
    );
    server.script(/\/auth\/sign-up\/email$/, () => Response.json({ token: "t" }));
    await button("Record test").click();
    await button("Clear and start recording").click();
    await see(page.getByText("Interact with your app")).toBeVisible();
    await see(frame.getByRole("heading")).toContainText(`velkrin-studio-test+${appId}-`);
    await see(frame.getByRole("code")).not.toHaveText(realDatabase);
  }

  await startRecording();
  await frame.getByRole("button", { name: "Pay" }).click();
  await button("Stop").click();
  await see(page.getByRole("list", { name: "Recorded steps" })).toContainText(/signIn.*goto.*Pay/);
  expect([read(".env.local"), [...neon.branches.keys()]]).toEqual([realEnv, realBranches]);
  await button("Discard this recording").click();
  await button("Discard 3 steps?").click();

  await startRecording();
  await studio.quit("SIGKILL");
  await studio.launch();
  await expect.poll(() => [...neon.branches.keys()]).toEqual(realBranches);
  const reopened = await studio.open(`/chat?id=${chatId}`);
  const reopenedApp = reopened.getByTestId("preview-iframe-element").contentFrame();
  await see(reopenedApp.getByRole("code")).toHaveText(realDatabase);
});
