// Apps of the Quayside templates keep their schema in migration files that their own tool writes.
import { miscContracts } from "#bridge/contracts/misc.ts";
import { createLoggedContractHandler } from "#bridge/host/registrar.ts";
import {
  errorMessage,
  externalError,
  notFoundError,
  preconditionError,
} from "#bridge/shared/errors.ts";
import { findApp } from "#host/apps/app-records.ts";
import { commitFiles } from "#host/apps/commit-files.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { BufferedProcessSpawnError, spawnBuffered } from "#host/base/spawn-buffered.ts";
import { listUncommittedFiles } from "#host/git/uncommitted.ts";
import { inProject } from "#host/runner/processes/in-project.ts";
import { managedPnpmEnv } from "#host/runner/processes/managed-tools.ts";
import { markDatabaseBeforeChange } from "./timestamps.ts";

/**
 * Ten minutes, which the timeout message prints as 600000 ms.
 */
const timeoutMs = 10 * 60_000;
/**
 * The tool's output has to contain this for a run to count as successful; exit code 0 alone isn't
 * enough.
 */
const createdMarker = "Migration created at";
/** The tool asks whether a column is new or renamed; Enter takes its default. */
const questionMarker = "created or renamed from another";

export function registerQuaysideMigrationHandlers(): void {
  const handle = createLoggedContractHandler("quayside_handlers");
  handle(miscContracts.quaysideMigrateCreate, (_event, { appId }) => {
    if (!findApp(appId)) throw notFoundError(`App with id ${appId} not found`);
    return workInFolder(appId, "create-migration-file", async (path, app) => {
      // Has to be taken before the tool runs, as it is the only way to tell the tool's files from
      // those that were already uncommitted.
      const before = new Map(await listStates(path));
      const output = await runMigrateCreate(path);
      // Reached only if a migration was created, since `runMigrateCreate` throws in every other
      // case.
      await markDatabaseBeforeChange(app);
      // A file that is new since the snapshot has no entry in `before`, so its state differs from
      // undefined and it is committed. One with the same state as before is left out.
      const states = await listStates(path);
      // The user's own changes stay as they are.
      const made = states.flatMap(([file, state]) => (before.get(file) === state ? [] : file));
      // If the commit fails, the migration file stays in the folder, and the message says that it
      // was created.
      await commitFiles(path, made, "Generate database migration file").catch((error: unknown) => {
        throw externalError(
          `Migration created but failed to commit: ${errorMessage(error)}`,
          error,
        );
      });
      return { output };
    });
  });
}

const listStates = async (path: string) =>
  (await listUncommittedFiles({ path })).map((file) => [file.path, file.state] as const);

/**
 * Runs the tool without a terminal, answers its questions through stdin, and returns its output
 * only if it reported a new migration.
 */
async function runMigrateCreate(appPath: string): Promise<string> {
  let wasCreated = false;
  // Too short to hold a whole question, so that none is answered twice.
  let tail = "";
  const { code, signal, timedOut, stdout, stderr } = await spawnBuffered({
    ...inProject({
      command: "npm",
      // Npm would warn of each of pnpm's settings in the environment, and the user reads that.
      args: ["--loglevel=error", "run", "migrate:create", "--", "--skip-empty"],
      cwd: appPath,
    }),
    env: managedPnpmEnv(),
    timeoutMs,
    onStdout(chunk, child) {
      const text = tail + chunk;
      wasCreated ||= text.includes(createdMarker);
      // Splitting gives one piece more than there are matches: two questions in a chunk make three
      // pieces, so Enter is sent twice.
      const questions = text.split(questionMarker).length - 1;
      if (questions > 0) child.stdin.write("\r\n".repeat(questions));
      // The marker has 31 characters, so the last 30 are kept. A question cut into "created or
      // ren" and "amed from another" is thus found once the second chunk arrives. The shorter
      // `createdMarker` is found across a cut in the same way.
      tail = text.slice(1 - questionMarker.length);
    },
  }).catch((error: unknown) => {
    if (!(error instanceof BufferedProcessSpawnError)) throw error;
    throw externalError(
      `Failed to run migration command: ${error.message}\n\nOutput:\n${error.stdout}\n\nErrors:\n${error.stderr}`,
      error,
    );
  });

  const output = stderr ? `${stdout}\n\nErrors/Warnings:\n${stderr}` : stdout;
  // Comes before the exit code, because a process stopped for taking too long would otherwise be
  // reported by its signal or code.
  if (timedOut)
    throw externalError(`Migration creation timed out after ${timeoutMs} ms\n\n${output}`);
  // A process ended by a signal has null instead of an exit code, which also differs from 0.
  if (code !== 0) {
    const reason = signal ? `signal ${signal}` : `exit code ${code}`;
    throw externalError(`Migration creation failed (${reason})\n\n${output}`);
  }
  if (!wasCreated)
    throw preconditionError("No migration was created because no changes were found.");
  return output;
}
