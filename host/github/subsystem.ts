import { assertLegacyRemoteDefinition } from "#host/machines/manifest.ts";
import type { Subsystem } from "#host/machines/subsystem.ts";
import { gitHubOpsMachine } from "./ops/definition.ts";

/** The GitHub account, and the repositories that apps are linked to. */
export function createGitHubSubsystem(): Subsystem {
  return { machines: [assertLegacyRemoteDefinition(gitHubOpsMachine)] };
}
