import { isCommandSubAgentRole, isEditingSubAgentRole } from "../sub-agents/roles.ts";
import { agentToolCatalogByName } from "./catalog.ts";
import type { LocalAgentToolOptions } from "./options.ts";
import {
  mediaTools,
  officeTools,
  readOnlyRoleTools,
  subAgentExcludedTools,
  verificationRoleTools,
} from "./tool-groups.ts";

/** For a sub-agent that was not told whether it needs them. */
const officeToolKeywords =
  /\b(?:docx|xlsx|pptx|excel|spreadsheets?|powerpoint|presentations?|slides?|documents?(?! (?:the|how|all|each|every|your)\b)|(?<!for )word(?! for))\b/i;
const mediaToolKeywords =
  /\b(images?|videos?|pictures?|photos?|illustrations?|icons?|banners?|clips?)\b/i;

/** Whether the mode, the role and the prompt let the model have a tool. */
export function isToolOffered(
  name: string,
  { chatMode, prompt, agentTaskContext: task }: LocalAgentToolOptions,
): boolean {
  // Tools outside the catalog belong to this turn.
  const isReadOnly = agentToolCatalogByName.get(name)?.isAllowedByDefault ?? chatMode === "plan";
  if (chatMode === "ask" || chatMode === "plan") return isReadOnly;
  if (!task) return !officeTools.has(name);
  if (task.toolAllowlist?.length) return task.toolAllowlist.includes(name);
  if (!isCommandSubAgentRole(task.agentRole)) return readOnlyRoleTools.has(name);
  if (!isEditingSubAgentRole(task.agentRole)) return verificationRoleTools.has(name);
  if (officeTools.has(name)) return task.needsOfficeTools ?? officeToolKeywords.test(prompt);
  if (mediaTools.has(name)) return mediaToolKeywords.test(prompt);
  return !subAgentExcludedTools.has(name);
}
