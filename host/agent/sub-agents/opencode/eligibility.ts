import type { SubAgentRequest } from "../request.ts";

const openCodeCompatibleTools: ReadonlySet<string> = new Set([
  "read_file",
  "write_file",
  "search_replace",
  "edit_file",
  "list_files",
  "directory_list",
  "grep",
  "code_search",
  "file_search",
  "find_by_name",
  "run_command",
  "shell",
  "exec",
  "build_type_check",
]);

/** The version of the language model interface that the bridge lends: that of our providers. */
const lentModelInterface = "v4";

/** The file of the runtime's module; none by default. */
export function openCodeModulePath(): string | undefined {
  return process.env.VELKRIN_STUDIO_AGENT_RUNTIME_MODULE || undefined;
}

export function shouldUseOpenCodeRuntime(
  model: { specificationVersion: string },
  { mcpServers = [], toolAllowlist = [], missionSlug }: SubAgentRequest,
): boolean {
  return (
    openCodeModulePath() !== undefined &&
    process.env.VELKRIN_STUDIO_AGENT_RUNTIME !== "legacy" &&
    model.specificationVersion === lentModelInterface &&
    mcpServers.length === 0 &&
    // The runtime's own tools would never meet the mission's approval gate.
    !missionSlug &&
    toolAllowlist.every((name) => openCodeCompatibleTools.has(name))
  );
}
