import { lacksServer, type SystemPromptOptions } from "./options.ts";
import { joinSections, promptText } from "./text.ts";

export function buildAgentPrompt(
  options: SystemPromptOptions,
  inserted: { AI_RULES: string; FILE_SYSTEM: string },
): string {
  const tools = taughtTools(options);
  const full = !options.basicAgentMode;
  return promptText("agent/agent", {
    ...tools,
    ...inserted,
    full,
    APP_LIFECYCLE:
      (tools.restart_app || tools.rebuild_app) && promptText("agent/app-lifecycle", tools),
    DEVELOPMENT_WORKFLOW: numberSteps(
      promptText("agent/development-workflow", {
        ...tools,
        SEARCH_TOOLS: full ? "`grep` and `code_search`" : "`grep` and `list_files`",
      }),
    ),
    SERVER_LAYER: tools.enable_nitro && promptText("agent/server-layer"),
    TESTING:
      tools.run_tests &&
      joinSections(
        promptText("testing/upkeep"),
        promptText("testing/writing"),
        tools.generate_test_assertions && promptText("testing/recorded-flow"),
        promptText("testing/running"),
      ),
    MEDIA_GENERATION: full && tools.spawn_subagent && promptText("agent/media-generation"),
    APP_BLUEPRINT: tools.write_app_blueprint && promptText("agent/app-blueprint"),
  });
}

/** For each optional tool, whether the turn has it and the app and the settings call for it. */
function taughtTools(options: SystemPromptOptions) {
  const has = (tool: string, isWanted = true) => isWanted && options.toolNames.includes(tool);
  const {
    basicAgentMode,
    codeExplorerAvailable = false,
    historyExplorerAvailable = false,
  } = options;
  return {
    add_integration: has("add_integration"),
    enable_nitro: has("enable_nitro", lacksServer(options)),
    execute_sandbox_script: has("execute_sandbox_script"),
    explore_chat_history: has("explore_chat_history", historyExplorerAvailable && !basicAgentMode),
    explore_code: has("explore_code", codeExplorerAvailable && !basicAgentMode),
    generate_test_assertions: has("generate_test_assertions"),
    read_skill: has("read_skill"),
    rebuild_app: has("rebuild_app", options.rebuildAppToolAvailable),
    restart_app: has("restart_app", options.restartAppToolAvailable),
    run_tests: has("run_tests", options.testingEnabled ?? false),
    spawn_subagent: has("spawn_subagent"),
    write_app_blueprint: has("write_app_blueprint", options.enableAppBlueprint),
  };
}

/** The text begins each step with "#.", because its first step is optional. */
function numberSteps(workflow: string): string {
  let step = 0;
  return workflow.replaceAll(/^#\./gm, () => `${++step}.`);
}
