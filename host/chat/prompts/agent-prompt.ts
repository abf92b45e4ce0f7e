/*
 * Assembles the agent's system prompt from stored texts, switched by the tools that are available.
 * Parts are filled in first and then inserted into the main text, and a part that evaluates to
 * false stands for a section left out.
 */
import { lacksServer, type SystemPromptOptions } from "./options.ts";
import { promptText } from "./text.ts";

/** What teaches an optional tool stands in the texts under its name. */
const optionalTools = [
  "browser_automation",
  "code_search",
  "explore_code",
  "generate_test_assertions",
  "generate_image",
  "generate_video",
  "read_skill",
  "search_chats",
  "spawn_subagent",
  "write_app_blueprint",
];

export function buildAgentPrompt(
  options: SystemPromptOptions,
  inserted: { AI_RULES: string; FILE_SYSTEM: string },
): string {
  const { toolNames, testingEnabled = false, usesGateway = false } = options;
  const has = (tool: string) => toolNames.includes(tool);
  // Tests are taught only when the tool is there and testing is enabled. One of the two media
  // tools is enough for generates.
  const tools = {
    ...Object.fromEntries(optionalTools.map((tool) => [tool, has(tool)])),
    run_tests: has("run_tests") && testingEnabled,
    generates: has("generate_image") || has("generate_video"),
  };
  return promptText("agent/agent", {
    ...tools,
    ...inserted,
    usesGateway,
    DEVELOPMENT_WORKFLOW: numberSteps(promptText("agent/development-workflow", tools)),
    SERVER_LAYER: lacksServer(options) && promptText("agent/server-layer"),
    TESTING: tools.run_tests && promptText("agent/testing", tools),
    MEDIA_GENERATION: promptText("agent/media-generation", tools),
    APP_BLUEPRINT: has("write_app_blueprint") && promptText("agent/app-blueprint", tools),
  });
}

/** The text begins each step with "#.", because its first step is optional. */
function numberSteps(workflow: string): string {
  // Counts after optional steps have been resolved, so the numbers have no gaps: "#. Plan" and "#.
  // Build" become "1. Plan" and "2. Build".
  let step = 0;
  return workflow.replaceAll(/^#\./gm, () => `${++step}.`);
}
