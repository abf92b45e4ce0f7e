/**
 * Sorts tools into named groups, by plain strings that the type checker does not compare with the
 * catalog; a tool that is renamed has to be renamed here too. A name may stand in more than one
 * group, as add_dependency does.
 */
type ToolNames = ReadonlySet<string>;

/** Their schemas are large, so the main turn reaches them through sub-agents. */
export const officeTools: ToolNames = new Set([
  "create_document",
  "create_spreadsheet",
  "create_presentation",
  "create_office_documents_batch",
  "edit_document",
  "edit_spreadsheet",
  "edit_presentation",
  "read_office_template",
]);

export const mediaTools: ToolNames = new Set(["generate_image", "generate_video"]);

/** Of no use in a chat project. */
export const codeTools: ToolNames = new Set([
  "code_search",
  "explore_code",
  "add_dependency",
  "run_type_checks",
  "restart_app",
  "rebuild_app",
  "execute_sandbox_script",
  "git_status",
  "git_diff",
  "git_log",
  "git_show_commit",
  "git_show_file",
  "git_restore_file",
  "read_guide",
  "read_logs",
]);

/**
 * Also spread into subAgentExcludedTools, so a name added here is excluded there as well.
 */
export const automationTools: ToolNames = new Set([
  "create_scheduled_task",
  "list_coworker_bots",
  "create_coworker_bot",
  "run_coworker_bot",
  "get_coworker_report",
  "list_planner_tasks",
  "create_planner_task",
  "update_planner_task",
]);

export const writeLikeAgentTools: ToolNames = new Set([
  "write_file",
  "search_replace",
  "delete_file",
  "rename_file",
  "copy_file",
  "add_dependency",
  "execute_sandbox_script",
  "execute_command",
  "git_restore_file",
  "spawn_subagent",
  "plan_task_graph",
]);

/**
 * Shares no name with writeLikeAgentTools; keep it so when adding one.
 */
export const readOnlyRoleTools: ToolNames = new Set([
  "list_files",
  "read_file",
  "grep",
  "code_search",
  "explore_code",
  "read_office_file",
  "read_logs",
  "read_guide",
  "git_status",
  "git_diff",
  "git_log",
  "read_chat",
  "search_chats",
  "explore_chat_history",
  "list_skills",
  "read_skill",
]);

/**
 * Adds run_type_checks and execute_sandbox_script to a part of readOnlyRoleTools. The latter is
 * write-like as well, so this group does overlap that one.
 */
export const verificationRoleTools: ToolNames = new Set([
  "list_files",
  "read_file",
  "grep",
  "code_search",
  "run_type_checks",
  "execute_sandbox_script",
  "read_office_file",
  "read_logs",
  "git_status",
  "git_diff",
]);

/**
 * The spread copies automationTools while the module loads, so that set must be declared before
 * this one.
 */
export const subAgentExcludedTools: ToolNames = new Set([
  "spawn_subagent",
  "plan_task_graph",
  "planning_questionnaire",
  "set_chat_summary",
  "update_todos",
  ...automationTools,
  "run_tests",
  "generate_test_assertions",
]);
