/*
 * Decides from a tool's declaration and the run's mode, role and prompt whether the model is given
 * it. The first check that applies settles the matter, so their order is part of the rule: mode,
 * main turn, allow-list, role, topic.
 */
import {
  isCommandSubAgentRole,
  isEditingSubAgentRole,
  type SubAgentRole,
} from "../sub-agents/roles.ts";
import type { LocalAgentToolOptions } from "./options.ts";
import type { AgentKind, AgentTool, ToolTopic } from "./tool.ts";

const usualAgents: readonly AgentKind[] = ["main", "editor"];

/** For a sub-agent that was not told what it needs. */
const keywords: Record<ToolTopic, RegExp> = {
  office:
    /\b(?:docx|xlsx|pptx|excel|spreadsheets?|powerpoint|presentations?|slides?|documents?(?! (?:the|how|all|each|every|your)\b)|(?<!for )word(?! for))\b/i,
  media: /\b(images?|videos?|pictures?|photos?|illustrations?|icons?|banners?|clips?)\b/i,
};

/** Whether the mode, the role and the prompt let the model have a tool. */
export function isToolOffered(
  { name, effect, offeredTo = usualAgents, topic }: AgentTool,
  { chatMode, prompt, agentTaskContext: task }: LocalAgentToolOptions,
): boolean {
  if (chatMode === "ask" || chatMode === "plan")
    return effect === "reads" && offeredTo.includes("main");
  if (!task) return offeredTo.includes("main");
  // A list with names decides alone: it can give an explorer write_file, and skips the topic check
  // too.
  if (task.toolAllowlist?.length) return task.toolAllowlist.includes(name);
  if (!offeredTo.includes(kindOf(task.agentRole))) return false;
  // Either answer beats the prompt, but cannot bring back a tool that the role was refused above.
  if (topic === "office" && task.needsOfficeTools !== undefined) return task.needsOfficeTools;
  return !topic || keywords[topic].test(prompt);
}

function kindOf(role: SubAgentRole): AgentKind {
  if (isEditingSubAgentRole(role)) return "editor";
  return isCommandSubAgentRole(role) ? "tester" : "reader";
}
