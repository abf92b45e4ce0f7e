import type { LocalAgentToolOptions } from "./options.ts";

/** Returns why a tool may not run, or null. */
export function runAgentToolGuard(
  name: string,
  { readConsents, budget }: LocalAgentToolOptions,
): string | null {
  if (readConsents()?.[name] === "never")
    return `${name} is disabled by the user's consent settings.`;
  if (budget && ++budget.toolCalls > budget.maxToolCalls)
    return `Tool-call budget exceeded (${budget.maxToolCalls} calls). Stop calling tools and report what you have so far.`;
  return null;
}

/** Returns why a sub-agent may not touch a path, or null. */
export function checkAllowedFiles(
  { agentTaskContext: task }: LocalAgentToolOptions,
  path: string,
): string | null {
  if (!task?.allowedFiles) return null;
  const wanted = path.replaceAll("\\", "/");
  const covers = (entry: string) => {
    // Models also write "." for the whole project, and "./src".
    const allowed = entry
      .replaceAll("\\", "/")
      .replace(/\/+$/, "")
      .replace(/^\.\/+/, "");
    return allowed === "." || wanted === allowed || wanted.startsWith(`${allowed}/`);
  };
  // "src/../.env" begins with "src/" too.
  if (!wanted.split("/").includes("..") && task.allowedFiles.some(covers)) return null;
  return `Task ${task.taskId} is not permitted to access ${path} (outside its allowed_files).`;
}
