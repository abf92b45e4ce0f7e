import { appContracts } from "#bridge/contracts/app.ts";
import { updateApp } from "#host/apps/app-records.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { getAppPort } from "#host/runner/servers/ports.ts";
import { waitForAppPreviewReady } from "#host/runner/servers/running-apps.ts";
import type { TestHost } from "#testing/host.ts";
import { givePlaywright } from "#testing/playwright.ts";

/** A server whose page shows the `.env.local` that it read when it started. */
const server = `
const fs = require("node:fs");
const env = fs.existsSync(".env.local") ? fs.readFileSync(".env.local", "utf8") : "";
const port = process.argv.at(-1);
require("node:http")
  .createServer((_, response) => response.setHeader("content-type", "text/html").end("<h1>Shop</h1><pre>" + env))
  .listen(port, () => console.log("Local: http://localhost:" + port + "/"));
`;

/** An app with testing turned on and Playwright installed, whose small server is up. */
export async function addRunningApp(
  host: TestHost,
  files: Record<string, string> = {},
  row: Partial<AppRecord> = {},
) {
  const app = host.addApp(
    { "server.cjs": server, "package.json": "{}", ...files },
    { testingEnabled: true, installCommand: "true", ...row },
  );
  updateApp(app.id, { startCommand: `node server.cjs ${getAppPort(app.id)}` });
  givePlaywright(app.folder);
  await host.window.request(appContracts.runApp, { appId: app.id });
  await waitForAppPreviewReady(app.id);
  return app;
}

/** A spec with one test a line, from line 2 on. Beside other work a browser may take long to start. */
export function spec(tests: Record<string, string>): string {
  const lines = Object.entries(tests).map(
    ([title, body]) => `test("${title}", async ({ page }) => { await page.goto("/"); ${body} });`,
  );
  const head = `import { test, expect } from "@playwright/test"; test.setTimeout(0);`;
  return [head, ...lines].join("\n");
}
