/**
 * Makes npm install packages that ask for other versions of each other. Where that is not needed,
 * it would only take away what npm had installed for them, also from the lock file.
 */
export const ignorePeersFlag = "--legacy-peer-deps";

/** npm also warns of conflicts that it has settled by itself. */
export const isPeerConflict = (output: string): boolean => /\bcode ERESOLVE\b/.test(output);

/** Runs a command of npm, with the flag only if it has failed without. */
export async function runNpmWithPeers<Result>(
  run: (flags: string[]) => Promise<Result>,
  outputOf: (error: unknown) => string,
): Promise<Result> {
  try {
    return await run([]);
  } catch (error) {
    if (!isPeerConflict(outputOf(error))) throw error;
    return run([ignorePeersFlag]);
  }
}
