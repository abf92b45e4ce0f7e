import { existsSync } from "node:fs";
import { join } from "node:path";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { listedColumns, readProcessList } from "#host/base/describe-processes.ts";
import { createLogger } from "#host/base/logging.ts";
import { writeProjectFile } from "#host/base/project-folder.ts";
import { runProgram } from "#host/base/run-program.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";

/** Where the servers that we start listen on this machine, and nowhere else. */
export const loopbackAddress = "127.0.0.1";

const log = createLogger("app_runtime_service");

const dockerfileName = "Dockerfile.velkrinStudio";
const dockerfile = "FROM node:22-alpine\n\n# Install pnpm\nRUN npm install -g pnpm\n";

const containerPrefix = "velkrin-studio-app-";
/** The name of the app's container and of its image. */
const containerName = (appId: number) => `${containerPrefix}${appId}`;
const volumeName = (appId: number) => `velkrin-studio-pnpm-${appId}`;

/** Null when Docker can't be run. Not ended with the host: a stop at quit must get through. */
function docker(...args: string[]) {
  return runProgram("docker", args, { timeoutMs: 60_000 }).catch(() => null);
}

/** Removes what is left of the app's former container, and builds its image. */
export async function prepareContainer(
  appId: number,
  appPath: string,
  signal: AbortSignal | undefined,
): Promise<void> {
  if ((await docker("--version"))?.code !== 0)
    throw new Error(
      "Docker is required but not available. Please install Docker Desktop and ensure it's running.",
    );
  await stopContainer(appId);
  await docker("rm", containerName(appId));
  await ensureDockerfile(appId, appPath);
  const args = ["build", "-f", dockerfileName, "-t", containerName(appId), "."];
  const build = await spawnBuffered({ command: "docker", args, cwd: appPath, signal }).catch(
    (error: unknown) => {
      throw new Error(`Docker build process error: ${errorMessage(error)}`, { cause: error });
    },
  );
  if (build.code !== 0) throw new Error(`Docker build failed: ${causeFirst(build.stderr)}`);
}

/** Docker names the cause last, after its warnings; windows show the first line. */
function causeFirst(output: string): string {
  const lines = output.trim().split("\n");
  return [lines.pop(), ...lines].join("\n");
}

async function ensureDockerfile(appId: number, appPath: string): Promise<void> {
  try {
    if (!existsSync(join(appPath, dockerfileName)))
      await writeProjectFile(appPath, dockerfileName, dockerfile, { onlyNew: true });
  } catch (error) {
    log.error(`Failed to create Dockerfile for app ${appId}:`, error);
    const message = `Failed to create Dockerfile: ${String(error)}`;
    throw new VelkrinStudioError(message, ErrorKind.External, { cause: error });
  }
}

/** The container gets the variables with these names from the environment of `docker`. */
export function dockerRunArgs(
  appId: number,
  appPath: string,
  port: number,
  command: string,
  variables: readonly string[],
) {
  const store = "/app/.pnpm-store";
  return [
    ["run", "--rm", "--name", containerName(appId)],
    // Without the address, Docker would open the app to the whole network.
    ["-p", `${loopbackAddress}:${port}:${port}`],
    ["-v", `${appPath}:/app`],
    ["-v", `${volumeName(appId)}:${store}`],
    ["-e", `PNPM_STORE_PATH=${store}`],
    ...variables.map((name) => ["-e", name]),
    ["-w", "/app"],
    [containerName(appId), "sh", "-c", command],
  ].flat();
}

/** The processes of the app's container, as if they ran in the app's own folder. */
export async function describeContainer(appId: number, appPath: string) {
  const listing = await docker("top", containerName(appId), "-o", listedColumns);
  return readProcessList(listing?.output ?? "").map(({ args, startedAt }) => ({
    args: args.map((arg) => arg.replace(/^\/app(?=\/)/, appPath)),
    startedAt,
    folder: appPath,
  }));
}

export async function stopContainer(appId: number): Promise<void> {
  await docker("stop", containerName(appId));
}

/** Those of apps. The user may have others there, such as a database. */
export async function stopContainersOnPort(port: number): Promise<void> {
  const filters = [`publish=${port}`, `name=${containerPrefix}`];
  const listing = await docker("ps", ...filters.flatMap((one) => ["--filter", one]), "-q");
  const ids = listing?.output.match(/\S+/g) ?? [];
  const stops = await Promise.all(ids.map((id) => docker("stop", id)));
  if ([listing, ...stops].some((result) => result?.code !== 0))
    log.warn(`Failed stopping Docker containers on port ${port}`);
}

export async function removeDockerVolumes(appId: number): Promise<void> {
  await docker("volume", "rm", "-f", volumeName(appId));
}
