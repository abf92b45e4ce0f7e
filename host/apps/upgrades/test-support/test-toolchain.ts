/*
 * Gives tests a toolchain that writes commands into a list instead of running them, and answers
 * questions about the app with fixed values.
 */
import { beforeEach } from "vitest";
import type { AppCommand, AppToolchain } from "../toolchain.ts";

/** A toolchain that only notes the commands; those that match `failing` fail. */
export function recordingToolchain() {
  const run = async ({ command, args, errorPrefix }: AppCommand) => {
    recorder.commands.push([command, ...args].join(" "));
    // Noted above before it can fail, so a failed attempt stays in the list ahead of its fallback.
    // The pattern sees the command without its arguments.
    if (recorder.failing?.test(command)) throw new Error(errorPrefix);
  };
  const recorder = {
    commands: [] as string[],
    failing: null as RegExp | null,
    toolchain: {
      runLoggedCommand: run,
      runCommandWithBuildSelfHeal: run,
      packageManagerOf: async () => "pnpm" as const,
      installFlags: async () => [],
      managedPnpmEnv: () => ({}),
      managedPnpmMajor: () => 11,
      needsPnpmMigration: async () => true,
      migrateAppToPnpmMajor: async ({ appPath }) => void recorder.commands.push(`in ${appPath}`),
    } satisfies AppToolchain,
  };
  beforeEach(() => {
    // A new array for each test: read it through the recorder, since a reference kept from before
    // goes stale.
    recorder.commands = [];
    recorder.failing = null;
  });
  return recorder;
}
