import { isCommandSubAgentRole, isEditingSubAgentRole } from "../sub-agents/roles.ts";
import { agentToolCatalogByName } from "./catalog.ts";
import type { LocalAgentToolOptions } from "./options.ts";
import {
  mediaTools,
  officeTools,
  readOnlyRoleTools,
  subAgentExcludedTools,
  taskOnlyAgentTools,
  verificationRoleTools,
} from "./tool-groups.ts";

const officeToolKeywords =
  /\b(docx|xlsx|pptx|word|excel|spreadsheet|powerpoint|presentation|slide|document|office|template|csv)\b/i;
const mediaToolKeywords = /\b(image|video|picture|photo|illustration|icon|banner|clip)\b/i;

/** Whether the mode, the role and the prompt let the model have a tool. */
export function isToolOffered(
  name: string,
  { chatMode, prompt, agentTaskContext: task }: LocalAgentToolOptions,
): boolean {
  if (chatMode === "ask") return agentToolCatalogByName.get(name)?.isAllowedByDefault === true;
  if (!task) return !taskOnlyAgentTools.has(name);
  if (task.toolAllowlist?.length) return task.toolAllowlist.includes(name);
  if (!isCommandSubAgentRole(task.agentRole)) return readOnlyRoleTools.has(name);
  if (!isEditingSubAgentRole(task.agentRole)) return verificationRoleTools.has(name);
  if (officeTools.has(name)) return officeToolKeywords.test(prompt);
  if (mediaTools.has(name)) return mediaToolKeywords.test(prompt);
  return !subAgentExcludedTools.has(name);
}
