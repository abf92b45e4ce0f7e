/*
 * Answers three kinds of requests under one address: the REST API, the device flow and git over
 * HTTP. API calls pass a token check and go on to the emulator, and a repository created there
 * also gets a bare repository on disk. Git requests run on these folders, and so does the list of
 * branches, which therefore shows what was pushed. `start` has to come before API calls, and
 * `stop` removes the folders.
 */
import { execFile, execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import type { components } from "@octokit/openapi-types";
import { createEmulator, type Emulator } from "emulate";
import { forward, type LocalService } from "./server.ts";

type Schemas = components["schemas"];

/** The user whom the device flow signs in. */
export const gitHubUser = { login: "ann", email: "ann@example.com", token: "gho_annsSecretToken" };
export const gitHubUserCode = "WDJB-MJHT";

/**
 * GitHub. The REST API is an emulator that others wrote; it lacks the check of the token, the device
 * flow and git, which are added here, the last by `git http-backend` on bare repositories.
 */
export class GitHubService implements LocalService {
  readonly path = "/github";
  /** The `error` that a poll of the device flow receives; null once the user has authorized. */
  deviceError: string | null = "authorization_pending";
  /**
   * While true, API calls and git requests get a 401, except reads of public repositories.
   */
  isTokenRevoked = false;
  readonly #root = mkdtempSync(join(tmpdir(), "morvint-github-"));
  /**
   * Entries look like `/ann/app.git`, the form that `#serveGit` cuts from its path.
   */
  readonly #publicRepos = new Set<string>();
  #emulator!: Emulator;
  #url = "";

  async start(url: string): Promise<void> {
    this.#url = url;
    const { login, email, token } = gitHubUser;
    const users = [{ login, email }, { login: "bob" }];
    const seed = { tokens: { [token]: { login } }, github: { users } };
    this.#emulator = await createEmulator({ service: "github", port: 0, seed });
  }

  async stop(): Promise<void> {
    await this.#emulator.close();
    rmSync(this.#root, { recursive: true, force: true });
  }

  env(url: string): Record<string, string> {
    return {
      MORVINT_GITHUB_URL: url,
      MORVINT_GITHUB_API_URL: `${url}/api`,
      MORVINT_GITHUB_GIT_URL: `${url}/git`,
    };
  }

  respond(request: Request, path: string): Promise<Response> | Response {
    // The slice keeps the slash: `/api/user/repos` becomes `/user/repos`.
    if (path.startsWith("/api/")) return this.#serveApi(request, path.slice("/api".length));
    if (path.startsWith("/git/")) return this.#serveGit(request, path.slice("/git".length));
    if (path === "/login/device/code") {
      // The device flow counts the interval in seconds, so a client that follows it polls every 50
      // ms.
      return Response.json({
        device_code: randomUUID(),
        user_code: gitHubUserCode,
        verification_uri: `${this.#url}/login/device`,
        interval: 0.05,
      });
    }
    if (path !== "/login/oauth/access_token") return new Response("Not Found", { status: 404 });
    // Read anew at each poll, so a test can let the user authorize between two of them.
    const error = this.deviceError;
    return Response.json(error ? { error } : { access_token: gitHubUser.token });
  }

  /** Creates an empty repository of the user. */
  async addRepo(name: string, { isPublic = false, branch = "main" } = {}): Promise<RemoteRepo> {
    // Takes the way of a real API call, so that the emulator, the folder and the public list
    // agree. The token must not be revoked at that time.
    const request = new Request(this.#url, {
      method: "POST",
      headers: { authorization: `Bearer ${gitHubUser.token}`, "content-type": "application/json" },
      body: JSON.stringify({ name, private: !isPublic }),
    });
    await this.#serveApi(request, "/user/repos");
    const repo = this.repo(name);
    // HEAD may name a branch that has no commit yet. `commit` reads it to learn where to write.
    repo.git("symbolic-ref", "HEAD", `refs/heads/${branch}`);
    return repo;
  }

  /**
   * Only builds the path; whether the repository exists is not checked.
   */
  repo(name: string, owner = gitHubUser.login): RemoteRepo {
    return new RemoteRepo(join(this.#root, owner, `${name}.git`));
  }

  #accepts(request: Request, authorization: string): boolean {
    return !this.isTokenRevoked && request.headers.get("authorization") === authorization;
  }

  async #serveApi(request: Request, path: string): Promise<Response> {
    if (!this.#accepts(request, `Bearer ${gitHubUser.token}`)) {
      const refusal = { message: "Bad credentials" } satisfies Schemas["basic-error"];
      return Response.json(refusal, { status: 401 });
    }
    const response = await forward(request, this.#emulator.url + path);
    // A refused creation ends here and leaves no folder behind.
    if (!response.ok) return response;
    if (request.method === "POST" && path.endsWith("/repos")) {
      // A body can be read once, and the caller still needs that of `response`.
      const created = (await response.clone().json()) as Schemas["full-repository"];
      const { folder } = this.repo(created.name, created.owner.login);
      git(this.#root, "init", "--bare", "--initial-branch=main", folder);
      if (!created.private) this.#publicRepos.add(`/${created.full_name}.git`);
    }
    // The emulator knows nothing of what was pushed.
    const [, owner, name] = /^\/repos\/([^/]+)\/([^/]+)\/branches$/.exec(path) ?? [];
    // Paths other than a list of branches do not match, which leaves `name` undefined, and the
    // emulator's answer stands.
    if (!name) return response;
    const query = new URL(request.url).searchParams;
    const size = Number(query.get("per_page") ?? 30);
    // Pages count from 1: with `per_page=2&page=2` the start is 2 * (2 - 1) = 2, which gives the
    // third and fourth branch.
    const start = size * (Number(query.get("page") ?? 1) - 1);
    return Response.json(
      this.repo(name, owner)
        .branches()
        .slice(start, start + size),
    );
  }

  async #serveGit(request: Request, path: string): Promise<Response> {
    // `/ann/app.git/info/refs` becomes `/ann/app.git`.
    const repo = path.slice(0, path.indexOf(".git/") + ".git".length);
    // A push names `git-receive-pack` in the query when it asks for the refs and in the path when
    // it sends, so the whole URL is searched.
    const isPublicRead = this.#publicRepos.has(repo) && !request.url.includes("receive-pack");
    // Git sends the token as the user name of Basic authentication. It may try without credentials
    // first, and the header of the 401 makes it send them.
    if (
      !isPublicRead &&
      !this.#accepts(request, `Basic ${btoa(`${gitHubUser.token}:x-oauth-basic`)}`)
    )
      return new Response(null, {
        status: 401,
        headers: { "www-authenticate": 'Basic realm="GitHub"' },
      });
    // Comes after the check of the token, so that a caller without access cannot tell a missing
    // repository from a private one.
    if (!existsSync(join(this.#root, repo))) return new Response(null, { status: 404 });
    return runHttpBackend(this.#root, request, path);
  }
}

/** A repository as GitHub holds it. */
export class RemoteRepo {
  readonly folder: string;

  constructor(folder: string) {
    this.folder = folder;
  }

  git(...args: string[]): string {
    return git(this.folder, ...args);
  }

  /** Adds a commit to the default branch, as a colleague's push would. */
  commit(files: Record<string, string>): void {
    // HEAD reads `ref: refs/heads/main`; the second word is the branch.
    const [, ref = ""] = readFileSync(join(this.folder, "HEAD"), "utf8").trim().split(" ");
    // `fast-import` reads exactly as many bytes as announced. `é` is one character but two bytes,
    // so `text.length` would cut the text short.
    const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}`;
    // An existing branch is continued by `from`, which keeps the files that are not named here;
    // `^0` is needed because a commit may not start from its own branch by name. In an empty
    // repository the line is left out, and the commit has no parent.
    const commands = [
      `commit ${ref}`,
      "committer Bob <bob@example.com> now",
      data("By Bob"),
      ...(this.git("for-each-ref", ref) ? [`from ${ref}^0`] : []),
      ...Object.entries(files).map(([path, text]) => `M 100644 inline ${path}\n${data(text)}`),
    ];
    const args = ["fast-import", "--quiet", "--date-format=now"];
    execFileSync("git", args, { cwd: this.folder, input: `${commands.join("\n")}\n` });
  }

  branches(): Schemas["short-branch"][] {
    const lines = this.git("for-each-ref", "--format=%(refname:short) %(objectname)", "refs/heads");
    // A repository without commits prints nothing and gives an empty list.
    return Array.from(lines.matchAll(/^(\S+) (\w+)$/gm), ([, name = "", sha = ""]) => ({
      name,
      commit: { sha, url: "" },
      protected: false,
    }));
  }
}

/**
 * Blocks until git has ended, and throws if it fails.
 */
function git(cwd: string, ...args: string[]): string {
  return execFileSync("git", args, { cwd, encoding: "utf8", stdio: "pipe" }).trim();
}

/** Started by itself: `git` would be one more process for each request. */
let httpBackend: string | undefined;

/** Git's server is a CGI program: it reads the request from its environment and its input. */
async function runHttpBackend(root: string, request: Request, path: string): Promise<Response> {
  // The program gets these variables alone. `GIT_HTTP_EXPORT_ALL` serves repositories that carry
  // no export mark, and `REMOTE_USER` makes git accept pushes, which it refuses to anonymous
  // callers by default.
  const env = {
    PATH: process.env.PATH,
    GIT_PROJECT_ROOT: root,
    GIT_HTTP_EXPORT_ALL: "1",
    REMOTE_USER: gitHubUser.login,
    REQUEST_METHOD: request.method,
    PATH_INFO: path,
    QUERY_STRING: new URL(request.url).search.slice(1),
    CONTENT_TYPE: request.headers.get("content-type") ?? "",
    HTTP_CONTENT_ENCODING: request.headers.get("content-encoding") ?? "",
    GIT_PROTOCOL: request.headers.get("git-protocol") ?? "",
  };
  const input = Buffer.from(await request.arrayBuffer());
  httpBackend ??= join(git(root, "--exec-path"), "git-http-backend");
  // Packs are binary and may exceed the default `maxBuffer`, at which Node would kill the process.
  const run = promisify(execFile)(httpBackend, [], {
    env,
    encoding: "buffer",
    maxBuffer: Infinity,
  });
  // If the program ends before it has read all its input, the pipe fails. Without a listener that
  // error would bring down the test process.
  run.child.stdin?.on("error", () => {}).end(input);
  const { stdout } = await run;
  // The output is headers, a blank line and the body.
  const end = stdout.indexOf("\r\n\r\n");
  const headers = new Headers();
  for (const [, name = "", value = ""] of stdout
    .toString("utf8", 0, end)
    .matchAll(/^(.+?): (.*)$/gm))
    headers.set(name, value);
  // `404 Not Found` gives 404. A CGI program leaves the status out when all went well.
  const status = Number.parseInt(headers.get("status") ?? "200");
  return new Response(new Uint8Array(stdout.subarray(end + 4)), { status, headers });
}
