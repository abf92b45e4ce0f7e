/*
 * Tests the template catalog, the repository cache and the copying into an app without reaching
 * the network. A local HTTP server plays both the template service and GitHub's API, while git
 * itself is redirected from GitHub to a repository in a temporary folder. What a test puts into
 * the answers therefore decides which commit the cache believes to be the newest, independently of
 * what the repository really holds. The recorded requests show when something was asked for and
 * when a kept result was used.
 */
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { getUserDataPath } from "#host/core/folders.ts";
import { listEveryFile } from "../files/list-files.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { TemplateCatalog } from "./catalog.ts";
import { copyTemplateIntoApp } from "./copy-template.ts";
import { fetchTemplateRepo } from "./repository-cache.ts";

const projects = temporaryProjects();

/** Stands in for the template service and for GitHub; what it lacks is answered with 404. */
const answers = new Map<string, unknown>();
const requests: string[] = [];
/**
 * For an unknown address, JSON.stringify gives undefined, so the 404 goes out without a body.
 */
const server = createServer(({ url = "" }, response) => {
  requests.push(url);
  const answer = answers.get(url);
  response.writeHead(answer === undefined ? 404 : 200).end(JSON.stringify(answer));
});
// Port 0 lets the system choose a free one; the address is read from the server before each test.
beforeAll(() => new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve)));
afterAll(() => void server.close());
beforeEach(() => {
  answers.clear();
  requests.length = 0;
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Set anew for each test, because the temporary projects remove all stubbed variables after each
  // one.
  vi.stubEnv("MORVINT_API_URL", address);
  vi.stubEnv("MORVINT_GITHUB_API_URL", address);
  vi.stubEnv("MORVINT_TEMPLATE_ORGANISATION", "maker");
});

test("the community's templates follow the built-in ones, once they can be asked for", async () => {
  const catalog = new TemplateCatalog();
  // The service still answers 404 here, which the catalog turns into an empty community list.
  const builtIn = await catalog.listAllTemplates();
  expect(builtIn.map(({ id, githubUrl }) => [id, githubUrl])).toEqual([
    ["react", undefined],
    ["next", "https://github.com/maker/nextjs-template"],
    ["react-vite-nitro", "https://github.com/maker/react-vite-nitro"],
    ["quayside-mini-store", "https://github.com/maker/quayside-mini-store-template"],
  ]);

  const shop = { title: "Shop", description: "Sells", imageUrl: "https://example.com/shop.png" };
  answers.set("/v1/templates", [{ githubOrg: "acme", githubRepo: "shop", ...shop }]);
  const communityTemplate = {
    ...shop,
    id: "acme/shop",
    githubUrl: "https://github.com/acme/shop",
    isOfficial: false,
  };
  expect(await catalog.listAllTemplates()).toEqual([...builtIn, communityTemplate]);
  await catalog.listAllTemplates();
  // Three listings make two requests: the failed one is not kept, the successful one is reused by
  // the third.
  expect(requests).toHaveLength(2);
});

/** A repository of a template, where git finds it under its address on GitHub. */
function publishTemplate() {
  const gitHub = projects.folder("github");
  const { folder, git } = projects.add(
    "github/acme/shop",
    { "a.txt": "1", "x/node_modules/y.js": "", ".gitignore": "build\n" },
    { withGit: true },
  );
  execFileSync("git", [
    "config",
    "--global",
    `url.file://${gitHub}/.insteadOf`,
    "https://github.com/",
  ]);
  // The answer holds the commit of this moment, so each later commit has to be announced again.
  const announce = () =>
    answers.set("/repos/acme/shop/commits/HEAD", { sha: git("rev-parse", "HEAD") });
  announce();
  return {
    url: "https://github.com/acme/shop.git",
    change(text: string) {
      writeFileSync(join(folder, "a.txt"), text);
      git("commit", "--all", "-m", text);
      announce();
    },
  };
}

test("a template repository is fetched when it has changed, and else taken from the disk", async () => {
  const template = publishTemplate();
  const read = () =>
    fetchTemplateRepo(template.url, async (folder) => readFileSync(join(folder, "a.txt"), "utf8"));
  expect(await read()).toBe("1");
  // The exact list also shows that the folder used while cloning is gone.
  expect(readdirSync(join(getUserDataPath(), "templates", "acme"))).toEqual(["shop"]);

  template.change("2");
  expect(await Promise.all([read(), read(), read()])).toEqual(["2", "2", "2"]);

  template.change("3");
  // The repository is at "3", but the question for its HEAD now gets a 404, so the cached "2" is
  // used.
  answers.clear();
  expect(await read()).toBe("2");

  // A copy that git can't read counts as none.
  rmSync(join(getUserDataPath(), "templates", "acme", "shop", ".git", "HEAD"));
  // Without a readable commit the cache clones without asking the API, so "3" arrives although the
  // answers are still empty.
  expect(await read()).toBe("3");
});

test("an app gets the files of a template without its history and its packages", async () => {
  publishTemplate();
  // The copying uses the shared catalog of the module, which keeps its first successful list
  // beyond the end of a test.
  answers.set("/v1/templates", [
    { githubOrg: "acme", githubRepo: "shop", title: "", description: "", imageUrl: "" },
  ]);
  const fullAppPath = join(homedir(), "app");
  await copyTemplateIntoApp({ fullAppPath, templateId: "acme/shop" });
  expect(await listEveryFile(fullAppPath)).toEqual([".gitignore", "a.txt"]);
  // The folder x is copied, but the node_modules in it is left out, at whatever depth it stands.
  expect(readdirSync(join(fullAppPath, "x"))).toEqual([]);
});

test.each([
  ["http://github.com/acme/shop", "must use HTTPS"],
  ["https://example.com/acme/shop", "must be a GitHub URL"],
  ["https://github.com/acme/shop/tree", "must have the form"],
  ["https://github.com/acme/../shop", "must have the form"],
  ["https://github.com/acme/.git", "Failed to parse"],
])("%s is no address of a template", async (url, message) => {
  await expect(fetchTemplateRepo(url, async () => {})).rejects.toThrow(message);
  // A bad address is refused while it is parsed, before GitHub is asked.
  expect(requests).toEqual([]);
});
