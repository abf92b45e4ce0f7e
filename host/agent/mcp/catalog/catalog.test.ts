/*
 * Checks the plugin catalog from the window's requests down to what reaches the servers. One test
 * server plays both the remote catalog and Google's MCP services, and its recorded requests show
 * how often the catalog was fetched and who received the token. The tests share the host, its
 * database and the cached catalog.
 */
import { expect, test } from "vitest";
import { mcpContracts as mcp } from "#bridge/contracts/mcp.ts";
import { saveDriveAccount } from "#host/cloud/drive/account.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import {
  provisionGoogleWorkspaceMcpServers,
  removeGoogleWorkspaceMcpServers,
} from "../google-workspace.ts";

const program = { command: "npx", args: ["notes@1.0.0"] };
const notes = { slug: "notes", name: "Notes", transport: "stdio", ...program };

const server = serveForTests(
  {
    path: "/catalog",
    env: (url) => ({ VELKRIN_STUDIO_MCP_CATALOG_URL: url }),
    // A function, because the port in the address below is known only once the server has been
    // assigned.
    respond: () =>
      Response.json({
        servers: [
          notes,
          { ...notes, name: "Duplicate" },
          { ...notes, slug: "shell", command: "sh" },
          {
            slug: "gmail",
            name: "Other mail",
            transport: "http",
            url: `http://localhost:${server.port}/google/other`,
            oauth: { required: true },
          },
        ],
      }),
  },
  {
    path: "/google",
    // The {service} part stays in the address as it is and is filled in for each entry, so Gmail's
    // becomes /google/gmailmcp.
    env: (url) => ({
      MORVINT_GOOGLE_WORKSPACE_MCP_URL: `${url}/{service}`,
      GOOGLE_DRIVE_CLIENT_ID: "client",
    }),
    respond: () => new Response(null, { status: 401 }),
  },
);
const { window } = startTestHost();

const listCatalog = () => window.request(mcp.listCatalog, undefined);

test("valid remote entries are merged into the built-in ones, and fetched once", async () => {
  // The two calls at once share one fetch, and the third finds its result in the cache.
  const [{ entries }] = await Promise.all([listCatalog(), listCatalog()]);
  await listCatalog();
  const names = entries.map(({ name }) => name);
  // "Duplicate" repeats a slug and the "sh" entry fails validation, so only one entry is appended.
  // "Other mail" has the slug of Gmail and therefore stands in its position, just before Google
  // Drive.
  expect(names.slice(-2)).toEqual(["Google People", "Notes"]);
  expect(names[names.indexOf("Google Drive") - 1]).toBe("Other mail");
  expect(server.requests).toHaveLength(1);
});

test("a program is added only as the user saw it, and only once", async () => {
  const add = (expectedStdioConfig?: typeof program) =>
    window.request(mcp.addFromCatalog, { slug: "notes", expectedStdioConfig });
  await expect(add()).rejects.toThrow("changed since you reviewed");
  await expect(add({ ...program, args: ["notes@0.9.0"] })).rejects.toThrow(
    "changed since you reviewed",
  );
  // Both calls pass the review check, yet the second must find the row of the first instead of
  // inserting another.
  const [first, second] = await Promise.all([add(program), add(program)]);
  expect(first).toMatchObject({ ...program, id: second.id, enabled: true });
  expect(await window.request(mcp.addFromCatalog, { slug: "github" })).toMatchObject({
    enabled: false,
  });
});

test("the Google token goes to Google's servers only, and they come and go with the account", async () => {
  saveDriveAccount({
    email: null,
    refreshToken: "r",
    accessToken: "google-token",
    expiresInSeconds: 3600,
  });
  // This row has Gmail's slug but the address that the remote catalog gave, so the slug by itself
  // must not earn it the token.
  const { id } = await window.request(mcp.addFromCatalog, { slug: "gmail" });
  const receivers = () =>
    server.requests.filter(({ headers }) => headers.authorization).map(({ path }) => path);
  const probe = () => window.request(mcp.probeConnection, id);
  await probe();
  expect(receivers()).toEqual([]);

  await provisionGoogleWorkspaceMcpServers({
    access_token: "stored",
    token_type: "Bearer",
    scope: "",
  });
  // The same id now leads to Google's address, so provisioning has changed the existing row. The
  // 401 is simply what the test server answers to any such request.
  expect(await probe()).toMatchObject({ status: "unauthorized" });
  expect(receivers()).toEqual(["/google/gmailmcp"]);
  // The token comes from the saved account and not from the "stored" one passed to the
  // provisioning.
  expect(server.requests.at(-1)?.headers.authorization).toBe("Bearer google-token");
  const servers = await window.request(mcp.listServers, undefined);
  expect(servers.filter(({ oauthConnected }) => oauthConnected)).toHaveLength(8);

  await window.request(mcp.disconnectOAuth, id);
  server.reset();
  await probe();
  expect(receivers()).toEqual([]);

  await removeGoogleWorkspaceMcpServers();
  expect((await listCatalog()).addedSlugs).not.toContain("gmail");
});
