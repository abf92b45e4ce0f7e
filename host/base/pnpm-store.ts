/**
 * Runs a command of pnpm that adds to the packages of a project. Another version of pnpm has kept them
 * elsewhere, and only an installation moves them.
 */
export async function runOnOwnStore<Result>(
  run: () => Promise<Result>,
  install: () => Promise<unknown>,
  outputOf: (error: unknown) => string,
): Promise<Result> {
  try {
    return await run();
  } catch (error) {
    if (!outputOf(error).includes("ERR_PNPM_UNEXPECTED_STORE")) throw error;
    await install();
    return run();
  }
}
