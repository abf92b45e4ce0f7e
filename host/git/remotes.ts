import { randomUUID } from "node:crypto";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { runProgram } from "#host/base/run-program.ts";
import { type Repository, safeRef } from "./arguments.ts";
import { listCommits } from "./branches.ts";
import { gitAuthEnv } from "./credentials.ts";
import { readGit, readGitPlain, runGit, runGitChecked } from "./run.ts";

const log = createLogger("git_utils");

/** A repository on a server, as a project reaches it. */
export interface Remote extends Repository {
  /** Holds no login: git would show it in its messages. */
  url: string;
  /** The project knows its branches as `refs/remotes/NAME/...`. */
  name: string;
  /** The user's GitHub token. */
  token?: string;
}

/**
 * Git looks up each address in its settings, where a project may have put another one in its place, or a
 * second one beside it. So a command gets a remote of its own, whose name nobody could foresee: it leads
 * to exactly this address, and the project's remotes stay as they are.
 */
export function reachRemote({ url, name, token }: Remote) {
  const remote = `github-${randomUUID()}`;
  const env = gitAuthEnv(token, [
    [`remote.${remote}.url`, remote],
    [`url.${url}.insteadOf`, remote],
    [`url.${url}.pushInsteadOf`, remote],
    [`remote.${remote}.fetch`, `+refs/heads/*:refs/remotes/${name}/*`],
    [`remote.${remote}.followRemoteHEAD`, "never"],
  ]);
  return { remote, env };
}

/** Learns of all branches, and forgets those that are gone, or that another repository had. */
export async function gitFetch(from: Remote, signal?: AbortSignal): Promise<void> {
  const { remote, env } = reachRemote(from);
  const args = ["fetch", "--prune", "--no-prune-tags", remote];
  try {
    await runGitChecked(args, from.path, "Failed to fetch from remote", { env, signal });
  } catch (error) {
    // Git looks there only once it has fetched the project. What is missing then stays at its commit.
    if (!/^Errors during submodule fetch:/m.test(errorMessage(error))) throw error;
    log.warn("Could not fetch a submodule:", error);
  }
}

/**
 * The name of the project's own remote for a repository, whatever form the address has there. For one
 * that it has no remote for, a name that is free.
 */
export async function gitNameRemote(path: string, url: string): Promise<string> {
  const remotes = await listRemotes(path);
  for (const remote of remotes) if (await isSameRepository(url, remote.url)) return remote.name;
  const isTaken = (name: string) => remotes.some((remote) => remote.name === name);
  return ["origin", "github"].find((name) => !isTaken(name)) ?? "morvint-github";
}

/** Adds the remote that most programs expect. One that is there already stays, and is returned. */
export async function gitAddOrigin({ path, url }: Repository & { url: string }) {
  const present = (await listRemotes(path)).find(({ name }) => name === "origin");
  if (!present) await readGit(["remote", "add", "--", "origin", url], path, "Failed to add remote");
  return present?.url;
}

/** With the addresses from which git would fetch; "origin" is the first. */
async function listRemotes(path: string): Promise<{ name: string; url: string }[]> {
  const { stdout } = await runGit(["remote", "--verbose"], path);
  const remotes = Array.from(
    stdout.matchAll(/^(.+?)\t(.+) \(fetch\)/gm),
    ([, name = "", url = ""]) => ({ name, url }),
  );
  return remotes.toSorted((a, b) => Number(b.name === "origin") - Number(a.name === "origin"));
}

/** Whether another form of an address, such as one for SSH, names the same repository. */
export async function isSameRepository(url: string, other: string): Promise<boolean> {
  const [ours, theirs] = [parseAddress(url), parseAddress(other)];
  if (!ours || !theirs) return url === other;
  if (!theirs.isSsh) return ours.host === theirs.host && ours.path === theirs.path;
  // A web address may have more in front of the owner and the name.
  if (!`/${ours.path}`.endsWith(`/${theirs.path}`) || !theirs.path.includes("/")) return false;
  const host = ours.host.replace(/:\d+$/, "");
  const isHost = (name: string) => name === host || name === `ssh.${host}`;
  return isHost(theirs.host) || isHost(await resolveSshHost(theirs.host));
}

function parseAddress(address: string) {
  const web = /^https?:\/\/(?:[^/@]*@)?([^/]+)\/+(.+)$/i.exec(address);
  const ssh =
    /^(?:git\+)?ssh:\/\/(?:[^/@]*@)?([^/:]+)(?::\d+)?\/+(.+)$/i.exec(address) ??
    /^(?:[^/:@]+@)?([^/:@]{2,}):(?!\/\/)\/*(.+)$/.exec(address);
  const [, host = "", path = ""] = web ?? ssh ?? [];
  if (!host) return null;
  const name = path.replace(/\/+$/, "").replace(/\.git$/i, "");
  return { isSsh: !web, host: host.toLowerCase(), path: name.toLowerCase() };
}

/** Who has two accounts gives a server a second name in the settings of SSH. */
async function resolveSshHost(name: string): Promise<string> {
  // The project may have any name there, and the user's settings can hand it to a shell.
  if (!/^\w[\w.-]*$/.test(name)) return name;
  const result = await runProgram("ssh", ["-G", name], { timeoutMs: 5_000 }).catch(() => null);
  return /^hostname (.+)$/m.exec(result?.output ?? "")?.[1]?.toLowerCase() ?? name;
}

/** What the remote's branch has and ours has not, as of the last fetch. */
export async function gitListReplaced({
  path,
  name,
  branch,
}: Pick<Remote, "path" | "name"> & { branch: string }) {
  const ref = `refs/remotes/${name}/${safeRef(branch)}`;
  const head = (await runGit(["rev-parse", "--verify", "--quiet", ref], path)).stdout.trim();
  if (head === "") return { head, commits: [] };
  return { head, commits: await listCommits(path, [head, "--not", `refs/heads/${branch}`]) };
}

/** `path` is the folder to create. */
export async function gitClone({
  path,
  url,
  token,
  singleBranch = true,
  depth = 0,
}: Omit<Remote, "name"> & { singleBranch?: boolean; depth?: number }): Promise<void> {
  const args = ["clone"];
  if (depth > 0) args.push("--depth", String(depth));
  if (singleBranch) args.push("--single-branch");
  // The new repository keeps its address in a plain file.
  const plainUrl = url.replace(/^(https?:\/\/)[^/]*@/i, "$1");
  await readGitPlain([...args, "--", plainUrl, path], process.cwd(), { env: gitAuthEnv(token) });
}
