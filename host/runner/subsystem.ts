import type { Subsystem } from "#host/machines/subsystem.ts";
import { appRunMachine } from "./app-run/definition.ts";

/** Development servers of apps, their package managers and terminals. */
export function createRunnerSubsystem(): Subsystem {
  return { machines: [appRunMachine] };
}
