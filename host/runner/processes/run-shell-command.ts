/*
 * Runs one line in the system's shell and reduces the outcome to trimmed stdout or null. A launch
 * error and a non-zero exit both end as null, with the details in the log, where stderr goes too.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { startProcess } from "#host/base/processes.ts";

const log = createLogger("runShellCommand");

/** Asks the system a small question. Resolves the trimmed output, or null on any failure. */
export function runShellCommand(
  line: string,
  { env }: { env?: NodeJS.ProcessEnv } = {},
): Promise<string | null> {
  log.debug(`Running command: ${line}`);
  return new Promise((resolve) => {
    const child = startProcess(line, [], { shell: true, env });
    // A command that reads its input meets the end at once instead of waiting.
    child.stdin.end();
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text: string) => (output += text));
    child.stderr
      .setEncoding("utf8")
      .on("data", (text: string) => log.warn(`Stderr from "${line}": ${text.trim()}`));
    child.on("error", (error) => {
      log.error(`Error executing command "${line}":`, errorMessage(error));
      resolve(null);
    });
    // Unlike "exit", "close" comes after the output streams have ended, so the text is complete. A
    // success that printed nothing resolves to an empty string, not null.
    child.on("close", (code) => {
      if (code === 0) log.debug(`Command "${line}" succeeded with code 0: ${output.trim()}`);
      else log.error(`Command "${line}" failed with code ${code}`);
      resolve(code === 0 ? output.trim() : null);
    });
  });
}
