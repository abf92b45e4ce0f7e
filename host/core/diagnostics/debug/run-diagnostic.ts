import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { resolveStartCommand } from "#host/base/start-command.ts";
import { userEnvironment } from "#host/base/user-environment.ts";

const run = promisify(execFile);
const limits = { timeout: 3_000, maxBuffer: 1024 * 1024, windowsHide: true };

/** What a small program of the system prints; fails when it does, or takes too long. */
export async function runDiagnostic(
  program: string,
  args: string[],
  env: NodeJS.ProcessEnv = userEnvironment(),
): Promise<string> {
  const start = resolveStartCommand(program, args, { env });
  const { stdout } = await run(start.command, start.args, { ...limits, ...start, env });
  return stdout;
}
