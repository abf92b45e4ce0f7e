/*
 * Serves the tool permissions: one handler lists the catalog tools with the consent in force for
 * each, the other stores a user's choice. They share the `agentToolConsents` map in the settings,
 * which is read afresh on each request, so a stored choice shows in the next listing.
 */
import { agentContracts } from "#bridge/contracts/agent.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import type { AgentServices } from "../services.ts";

/** The order of the permissions page; a tool that is not listed comes last. */
const pageOrder = [
  "read_file",
  "list_files",
  "grep",
  "code_search",
  "explore_code",
  "read_guide",
  "read_logs",
  "write_file",
  "search_replace",
  "delete_file",
  "rename_file",
  "copy_file",
  "add_dependency",
  "run_type_checks",
  "restart_app",
  "rebuild_app",
  "execute_sandbox_script",
  "execute_command",
  "generate_image",
  "generate_video",
  "git_status",
  "git_diff",
  "git_log",
  "git_show_commit",
  "git_show_file",
  "git_restore_file",
  "read_chat",
  "search_chats",
  "explore_chat_history",
  "planning_questionnaire",
  "spawn_subagent",
  "list_mcp_servers",
  "plan_task_graph",
  "create_document",
  "create_spreadsheet",
  "create_presentation",
  "create_office_documents_batch",
  "read_office_file",
  "read_office_template",
  "edit_document",
  "edit_spreadsheet",
  "edit_presentation",
  "set_chat_summary",
  "update_todos",
  "create_scheduled_task",
  "list_coworker_bots",
  "create_coworker_bot",
  "run_coworker_bot",
  "get_coworker_report",
  "list_planner_tasks",
  "create_planner_task",
  "update_planner_task",
  "list_skills",
  "read_skill",
  "create_skill",
  "update_skill",
  "delete_skill",
  "web_search",
  "web_fetch",
  "web_crawl",
  "browser_automation",
];

/**
 * An unlisted name has index -1, so the sum is 0 and falls through to Infinity, while "read_file"
 * gets 1. Two unlisted tools differ by NaN, which sorting treats as equal, so they keep their
 * catalog order.
 */
const rankOf = ({ name }: { name: string }) => pageOrder.indexOf(name) + 1 || Infinity;

export function registerAgentToolConsentHandlers(services: AgentServices): void {
  registerContractHandler(agentContracts.getTools, async () => {
    // With what the tools bring along, which a start does not need.
    const { listCatalogTools } = await import("../tools/index.ts");
    const { agentToolConsents } = readSettings();
    return listCatalogTools(services)
      .toSorted((a, b) => rankOf(a) - rankOf(b))
      .map(({ name, effect, asksFirst, mayAsk, description, summary = description }) => {
        const isAllowedByDefault = effect === "reads";
        // A reading tool that may still ask in some cases does not count as unasked, so its
        // default is "ask".
        const runsUnasked = isAllowedByDefault && !mayAsk;
        // A stored choice wins over the default, which matters only for tools the user has not
        // decided on.
        const consent = agentToolConsents?.[name] ?? (runsUnasked ? "always" : "ask");
        return {
          name,
          description: summary,
          isAllowedByDefault,
          asksFirst: asksFirst !== undefined || mayAsk === true,
          consent,
        };
      });
  });

  registerContractHandler(agentContracts.setConsent, (_event, { toolName, consent }) => {
    const { agentToolConsents } = readSettings();
    // The old map is spread first, so that the choices for other tools survive and only this one
    // is replaced.
    writeSettings({ agentToolConsents: { ...agentToolConsents, [toolName]: consent } });
  });
}
