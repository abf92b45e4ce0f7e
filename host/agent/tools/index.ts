/*
 * Puts together the agent's tools as two lists. The catalog takes its changing parts from the
 * agent's services, the other list depends on the mode and needs of one turn. Most entries are
 * finished tool objects that are imported; a few are made here from the services or the turn.
 * Conditions that a tool carries itself, such as an `isUsable`, are not evaluated here, so being
 * listed does not yet mean that a tool can be used.
 */
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import type { AgentServices } from "../services.ts";
import type { AgentTool } from "../tool-set/tool.ts";
import { addDependencyTool } from "./app/add-dependency.ts";
import { executeCommandTool } from "./app/execute-command.ts";
import { executeSandboxScriptTool } from "./app/execute-sandbox-script.ts";
import { readLogsTool } from "./app/read-logs.ts";
import { rebuildAppTool, restartAppTool } from "./app/restart-app.ts";
import { runTypeChecksTool } from "./app/run-type-checks.ts";
import { exploreChatHistoryTool, readChatTool, searchChatsTool } from "./chat/history.ts";
import { planningQuestionnaireTool } from "./chat/planning-questionnaire.ts";
import { setChatSummaryTool } from "./chat/set-chat-summary.ts";
import { updateTodosTool } from "./chat/update-todos.ts";
import { codeSearchTool } from "./files/code-search.ts";
import { copyFileTool } from "./files/copy-file.ts";
import { deleteFileTool } from "./files/delete-file.ts";
import { exploreCodeTool } from "./files/explore-code.ts";
import {
  gitDiffTool,
  gitLogTool,
  gitRestoreFileTool,
  gitShowCommitTool,
  gitShowFileTool,
  gitStatusTool,
} from "./files/git.ts";
import { grepTool } from "./files/grep.ts";
import { listFilesTool } from "./files/list-files.ts";
import { readFileTool } from "./files/read-file.ts";
import { readGuideTool } from "./files/read-guide.ts";
import { renameFileTool } from "./files/rename-file.ts";
import { searchReplaceTool } from "./files/search-replace.ts";
import { writeFileTool } from "./files/write-file.ts";
import { createListMcpServersTool } from "./list-mcp-servers.ts";
import { generateImageTool, generateVideoTool } from "./media.ts";
import { officeFileTools } from "./office/index.ts";
import { planTaskGraphTool } from "./plan-task-graph.ts";
import { skillTools } from "./skills.ts";
import { spawnSubagentTool } from "./spawn-subagent.ts";
import { createPlanTools } from "./turn/plan.ts";
import { createWriteAppBlueprintTool } from "./turn/write-app-blueprint.ts";
import { webCrawlTool, webFetchTool, webSearchTool } from "./web.ts";

/** The tools that the user finds on the permissions page, in the order in which the model sees them. */
export function listCatalogTools({ browserTool, tools, mcp }: AgentServices): AgentTool[] {
  // The array is new on each call, but the imported tools in it are the same objects every time.
  // State inside them therefore lasts from call to call, such as the counts per request of
  // `generateImageTool`. A spread keeps the inner order of its list, so moving an entry within
  // `officeFileTools` moves it here too.
  return [
    browserTool,
    createListMcpServersTool(mcp),
    listFilesTool,
    readFileTool,
    grepTool,
    codeSearchTool,
    exploreCodeTool,
    writeFileTool,
    searchReplaceTool,
    deleteFileTool,
    renameFileTool,
    copyFileTool,
    addDependencyTool,
    runTypeChecksTool,
    restartAppTool,
    rebuildAppTool,
    executeSandboxScriptTool,
    executeCommandTool,
    gitStatusTool,
    gitDiffTool,
    gitLogTool,
    gitShowCommitTool,
    gitShowFileTool,
    gitRestoreFileTool,
    setChatSummaryTool,
    updateTodosTool,
    ...tools,
    ...skillTools,
    webSearchTool,
    webFetchTool,
    webCrawlTool,
    ...officeFileTools,
    generateImageTool,
    generateVideoTool,
    planningQuestionnaireTool,
    planTaskGraphTool,
    spawnSubagentTool,
    readChatTool,
    searchChatsTool,
    exploreChatHistoryTool,
    readGuideTool,
    readLogsTool,
  ];
}

/** The tools that steer the turn itself. No sub-agent gets them. */
export function listTurnOnlyTools(turn: TurnToolContext): AgentTool[] {
  // A chat project has no panel for a plan: there it is part of the answer.
  if (turn.chatMode === "plan") return turn.isChatProject ? [] : createPlanTools(turn);
  // Only reached outside plan mode, so plan tools and the blueprint tool never come together. In
  // plan mode `needsAppBlueprint` is not looked at: a chat project gets an empty list there, even
  // with the flag set.
  return turn.needsAppBlueprint ? [createWriteAppBlueprintTool(turn)] : [];
}
