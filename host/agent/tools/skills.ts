/*
 * Lets the agent look up and change the saved skills of the store. The tools that write check and
 * describe the change in asksFirst, then look at the store again in run, which may have changed
 * while the user was deciding. Each write goes through changeSkillsForTurn under the id of the
 * request, and is then announced as an invalidation of the skills. A set of texts in memory ties
 * reading to writing: update_skill takes new instructions only in a conversation that has had the
 * present ones, from read_skill, from its own write or from a refusal.
 */
import { z } from "zod";
import type { Skill } from "#bridge/contracts/skill.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { builtInSkills } from "#host/office/skills/built-in-skills.ts";
import {
  createSkill,
  deleteSkill,
  findSkillByName,
  listSkills,
  updateSkill,
} from "#host/office/skills/store.ts";
import { isPartAlone } from "#host/chat/applier/lone-part.ts";
import { changeSkillsForTurn } from "#host/office/skills/turn-changes.ts";
import { defineTool, skipped, type ToolCall, ToolFailure } from "../tool-set/tool.ts";

/**
 * Throws instead of returning undefined, so the tools can use the result at once. The message
 * names the tool that helps the model on.
 */
function findSkill(name: string): Skill {
  const skill = findSkillByName(name);
  if (skill) return skill;
  throw new ToolFailure(`No skill named "${name}" — call list_skills to see what's available.`);
}

/**
 * Called once before the user is asked and once more in run, as a skill of that name may have come
 * into being in between.
 */
function checkIsNew(name: string): void {
  if (findSkillByName(name))
    throw new ToolFailure(`A skill named "${name}" already exists — use update_skill instead.`);
}

/** The instructions that the model of each conversation has read or written. */
const known = new Set<string>();

/**
 * The key holds the whole text, not only the skill's name: in chat 7, the instructions "Use tabs"
 * give "7 Use tabs". Once somebody edits them, the new text has no entry and counts as unread. A
 * sub-agent goes by its task id, so what its chat has read does not count for it.
 */
const inConversation = ({ agentTaskContext, chatId }: ToolCall, { instructions }: Skill) =>
  `${agentTaskContext?.taskId ?? chatId} ${instructions}`;

/** A model writes all instructions anew, at times from memory, and would drop what the user has changed. */
function checkIsKnown(skill: Skill, call: ToolCall): void {
  // Empty instructions pass, since rewriting them loses nothing.
  const text = inConversation(call, skill);
  if (!skill.instructions || known.has(text)) return;
  // Added before the throw because the refusal itself carries the full text. The model's next try
  // then passes, unless the instructions have changed again.
  known.add(text);
  throw skipped(
    `Nothing was changed: you have not seen the instructions as they are now. Change these:\n\n${skill.instructions}`,
  );
}

/**
 * The model follows a skill in every project, like words of the user, and a text of somebody else may have
 * told it to write this one. So he sees each change before it is made.
 */
function showChange<Input extends Partial<Skill> & { name: string; newName?: string }>(
  description: string,
  input: Input,
) {
  // What is left in texts depends on the tool: description and instructions for a new skill, only
  // the changed fields for an update, nothing for a deletion. The input itself goes on as it came.
  const { name, newName, ...texts } = input;
  return { description, shown: { skill: name, "new name": newName, ...texts }, input };
}

const announceChange = ({ sender }: ToolCall) =>
  publishInvalidations([{ family: "skills" }], sender);

/**
 * An empty store joins to an empty string, which is falsy, so the model gets the hint about
 * create_skill instead of a blank answer.
 */
const listSkillsTool = defineTool({
  name: "list_skills",
  effect: "reads",
  offeredTo: ["main", "reader", "editor"],
  summary:
    "List every saved skill by name with its short description of when to use it. Call this to check whether a saved skill matches the current task before starting from scratch.",
  description: "List the saved skills, with when to use each.",
  input: z.object({}),
  failure: () => "Error listing skills",
  run: () =>
    listSkills()
      .map(({ name, description }) => `- ${name}: ${description}`)
      .join("\n") || "No skills saved yet. Use create_skill to save a reusable workflow.",
});

const readSkillTool = defineTool({
  name: "read_skill",
  effect: "reads",
  offeredTo: ["main", "reader", "editor"],
  summary:
    "Load one saved skill's full instructions by name. Call this right before you need to follow it — only load a skill for the step that actually needs it, not preemptively for the whole conversation.",
  description: "Read the instructions of a skill.",
  input: z.object({ name: z.string() }),
  failure: () => "Error reading skill",
  // Instructions without their middle would be followed all the same.
  lengthFactor: Infinity,
  // Noting the text here is what lets a later update_skill in this conversation replace it.
  run({ name }, call) {
    const skill = findSkill(name);
    known.add(inConversation(call, skill));
    return skill.instructions;
  },
});

const createSkillTool = defineTool({
  name: "create_skill",
  effect: "acts",
  summary:
    "Save a new reusable skill (a name, a short description of when to use it, and the full instructions) so future tasks can reuse it. Use this when the user asks you to remember a workflow as a skill, or after working out a non-obvious multi-step approach worth reusing.",
  description: "Save a workflow as a skill.",
  input: z.object({
    name: z.string().describe("Short, in kebab-case."),
    description: z.string().describe("When to use it."),
    instructions: z.string(),
  }),
  failure: () => "Error creating skill",
  // A name that is taken fails here, before the user is bothered with the question.
  asksFirst(fields) {
    checkIsNew(fields.name);
    return showChange("Save instructions that the model follows in all projects.", fields);
  },
  // The list given to changeSkillsForTurn holds the names that a change brings in: here the new
  // one, in update_skill a newName if there is one, in delete_skill none.
  async run(fields, call) {
    checkIsNew(fields.name);
    const skill = await changeSkillsForTurn(call.requestId, [fields.name], () =>
      createSkill(fields),
    );
    // The model has just written this text, so it may change it later without a read_skill.
    known.add(inConversation(call, skill));
    announceChange(call);
    return `Created skill "${skill.name}".`;
  },
});

const updateSkillTool = defineTool({
  name: "update_skill",
  effect: "acts",
  summary: "Update an existing saved skill's name, description, or instructions.",
  description: "Change a skill.",
  input: z.object({
    name: z.string(),
    newName: z.string().optional(),
    description: z.string().optional(),
    instructions: z.string().optional(),
  }),
  failure: () => "Error updating skill",
  lengthFactor: Infinity,
  // Both checks come before the question: an unknown name or unread instructions go back to the
  // model, and the user sees only changes that can be made.
  asksFirst(changes, call) {
    const skill = findSkill(changes.name);
    const change = showChange(
      "Change instructions that the model follows in all projects.",
      changes,
    );
    // A new name or description replaces no instructions, so it needs neither the check nor the
    // comparison of lines.
    if (changes.instructions === undefined) return change;
    checkIsKnown(skill, call);
    // Weak models write only a new line, as if the others stayed.
    const [before, after] = [skill.instructions.split("\n"), changes.instructions.split("\n")];
    // Lines are compared whole: from "a", "b", "c" to "a", " b", the lines "b" and "c" count as
    // removed, as the indent makes another line. Blank lines are left out, and a line that has
    // only moved is not listed.
    const removed = before.filter((line) => line.trim() && !after.includes(line));
    return {
      ...change,
      shown: { ...change.shown, "removed lines": removed.join("\n") || undefined },
      evenAlways: isPartAlone(before, after),
    };
  },
  // The skill is looked up by its old name, and newName becomes the name field of the update.
  async run({ name, newName, ...changes }, call) {
    const former = findSkill(name);
    // The user may have changed it while he was asked.
    if (changes.instructions !== undefined) checkIsKnown(former, call);
    const skill = await changeSkillsForTurn(call.requestId, newName ? [newName] : [], () =>
      updateSkill(name, { ...changes, name: newName }),
    );
    // The new text makes a new key. Without this entry, the model's next change to its own
    // instructions would be refused as unread.
    if (changes.instructions !== undefined) known.add(inConversation(call, skill));
    announceChange(call);
    return `Updated skill "${skill.name}".`;
  },
});

const deleteSkillTool = defineTool({
  name: "delete_skill",
  effect: "acts",
  // Built-in ones come back.
  isUsable: () => listSkills().length > builtInSkills().length,
  summary: "Permanently delete a saved skill.",
  description: "Delete a skill.",
  input: z.object({ name: z.string() }),
  failure: () => "Error deleting skill",
  // Called only for its throw, so that nobody is asked about a skill that does not exist.
  asksFirst(fields) {
    findSkill(fields.name);
    return showChange("Delete instructions that the model follows in all projects.", fields);
  },
  async run({ name }, call) {
    // Looked up before the deletion, both to fail on a name that has gone meanwhile and to have
    // the skill's name for the answer.
    const skill = findSkill(name);
    await changeSkillsForTurn(call.requestId, [], () => deleteSkill(name));
    announceChange(call);
    return `Deleted skill "${skill.name}".`;
  },
});

export const skillTools = [
  listSkillsTool,
  readSkillTool,
  createSkillTool,
  updateSkillTool,
  deleteSkillTool,
];
