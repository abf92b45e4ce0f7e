/*
 * Picks the texts for a turn and puts them in order. `modeSections` returns a list in which
 * `false` or `undefined` stands for a part that does not apply, and `buildSystemPrompt` joins it,
 * with the economy note last in every mode. Some parts depend on the tools that the turn offers,
 * others on whether the app can run server code.
 */
import { buildAgentPrompt } from "./agent-prompt.ts";
import { lacksServer, type SystemPromptOptions } from "./options.ts";
import { joinSections, promptText } from "./text.ts";

/** The prompt of a turn's mode. It reads nothing of the app: rules and theme are passed in. */
export function buildSystemPrompt(options: SystemPromptOptions): string {
  return joinSections(
    ...modeSections(options),
    options.economyMode && promptText("notes/economy-mode"),
  );
}

function modeSections(options: SystemPromptOptions): (string | false | undefined)[] {
  const { chatMode = "build", aiRules, themePrompt, appPath } = options;
  const has = (tool: string) => options.toolNames.includes(tool);
  const officeNote = has("spawn_subagent") && promptText("notes/office-documents");
  const FILE_SYSTEM = appPath ? promptText("notes/file-system", { APP_PATH: appPath }) : "";

  // Chat projects return before rules, theme and mode are used, so none of these shape their
  // prompt.
  if (options.chatProject) {
    const role = promptText("modes/chat-project", {
      write_file: has("write_file"),
      web_fetch: has("web_fetch"),
      read_skill: has("read_skill"),
      create_skill: has("create_skill"),
      list_mcp_servers: has("list_mcp_servers"),
    });
    return [role, FILE_SYSTEM, officeNote];
  }

  const AI_RULES =
    aiRules ??
    promptText(chatMode === "plan" ? "notes/plan-tech-stack" : "notes/default-tech-stack");
  switch (chatMode) {
    case "plan":
      return [
        promptText("modes/plan", { AI_RULES }),
        lacksServer(options) && promptText("notes/plan-server-code"),
        themePrompt,
      ];
    case "local-agent":
      // The file system note is handed to the agent's own text here, and is not a section of its
      // own.
      return [buildAgentPrompt(options, { AI_RULES, FILE_SYSTEM }), themePrompt, officeNote];
    case "ask":
      return [promptText("modes/ask", { AI_RULES }), officeNote, themePrompt];
    default:
      return [
        promptText("modes/build", { AI_RULES }),
        lacksServer(options) && promptText("notes/vite-server-code"),
        themePrompt,
      ];
  }
}
