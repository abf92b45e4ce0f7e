/**
 * Lists the built-in tools for the user's permissions, each with a text and a default. Two small
 * helpers build the entries and differ just in the flag that they set, so the default can be read
 * off the first word of an entry. The array keeps the display order, while the map at the end
 * finds an entry by its tool's name. Both hold the same entry objects and are built once, when the
 * module loads. Nothing here runs a tool or checks a permission: a changed flag takes effect only
 * through the code that reads it.
 */
export interface AgentToolCatalogEntry {
  /**
   * Must be unique, since it is the key of the map below. If two entries had the same name, the
   * array would still hold both, but the map would keep just the later one, so a list and a lookup
   * could show different texts or defaults for one tool. The compiler doesn't notice this, because
   * a name is a plain string.
   */
  name: string;
  /** For the user; the model reads the description of the tool itself. */
  description: string;
  /** Such tools change nothing, and are the only ones in ask mode. */
  isAllowedByDefault: boolean;
}

/**
 * Sets the flag to true, so that an entry needs just its name and text: allowed("grep", "Search
 * file contents...") becomes an object with those two values and isAllowedByDefault true. Choosing
 * this helper also decides about ask mode, as the note on the flag says, so it is more than a
 * default on the permissions page.
 */
const allowed = (name: string, description: string) => ({
  name,
  description,
  isAllowedByDefault: true,
});
/**
 * The counterpart with the flag set to false, for tools that change something or start work with
 * effects of its own. The git tools show the line between the two: git_show_file displays a file
 * as of an earlier revision and is allowed, while git_restore_file puts that content back into the
 * project and is restricted. A new tool has to take one of the two helpers, as there is no
 * undecided state.
 */
const restricted = (name: string, description: string) => ({
  name,
  description,
  isAllowedByDefault: false,
});

/** The built-in tools, in the order of the permissions page. */
export const agentToolCatalog: readonly AgentToolCatalogEntry[] = [
  allowed("read_file", "Read a file's contents from the current app's project."),
  allowed("list_files", "List files and directories in the current app's project."),
  allowed("grep", "Search file contents across the project for a text pattern."),
  allowed("code_search", "Search the codebase for a symbol, function, or concept."),
  allowed(
    "explore_code",
    "Investigate the codebase for a stated intent (explain, locate, edit, or debug) and report relevant files.",
  ),
  allowed("read_guide", "Read a project guide or documentation file (e.g. AGENTS.md)."),
  allowed("read_logs", "Read the app's recent runtime logs."),
  restricted("write_file", "Overwrite a file's entire contents, or create a new file."),
  restricted("search_replace", "Make a targeted edit by replacing exact text in a file."),
  restricted("delete_file", "Delete a file from the project."),
  restricted("rename_file", "Rename or move a file within the project."),
  restricted("copy_file", "Copy a file to a new path within the project."),
  restricted("add_dependency", "Add an npm package dependency to the project."),
  allowed("run_type_checks", "Run TypeScript type checking on the project and report errors."),
  restricted("restart_app", "Restart the running app preview."),
  restricted(
    "rebuild_app",
    "Rebuild the app from a clean install (removes node_modules and the sandbox).",
  ),
  restricted(
    "execute_sandbox_script",
    "Run a short script in an isolated sandbox and return its output.",
  ),
  restricted(
    "execute_command",
    "Run an approved local command in the project, including SSH and deployment commands.",
  ),
  restricted(
    "add_integration",
    "Add a third-party integration (e.g. Supabase, GitHub) to the project.",
  ),
  restricted("enable_nitro", "Enable the Nitro build/performance optimization for the project."),
  restricted("generate_image", "Generate an image asset for the app."),
  restricted("generate_video", "Generate a video asset for the app."),
  allowed("git_status", "Show the git working tree status (changed/added/deleted files)."),
  allowed("git_diff", "Show the git diff of uncommitted changes."),
  allowed("git_log", "Show recent git commit history."),
  allowed("git_show_commit", "Show the details and file changes of a specific git commit."),
  allowed("git_show_file", "Show a file's contents as of a specific git revision."),
  restricted("git_restore_file", "Restore a file to its contents at a specific git revision."),
  allowed("read_chat", "Read a specific past chat message and its surrounding context."),
  allowed("search_chats", "Search this app's chat history by keyword."),
  allowed(
    "explore_chat_history",
    "Search prior chats for this app for relevant decisions or requirements and report a summary.",
  ),
  allowed("planning_questionnaire", "Ask the user a set of structured questions while planning."),
  restricted(
    "spawn_subagent",
    "Delegate a bounded subtask to a sub-agent worker with its own file permissions.",
  ),
  allowed("list_mcp_servers", "List available third-party MCP servers for sub-agents."),
  restricted(
    "plan_task_graph",
    "Submit a DAG of subtasks for the orchestration engine to run in parallel.",
  ),
  restricted("create_document", "Create a Word document (.docx) from a JSON spec."),
  restricted("create_spreadsheet", "Create an Excel spreadsheet (.xlsx) from a JSON spec."),
  restricted("create_presentation", "Create a PowerPoint presentation (.pptx) from a JSON spec."),
  restricted(
    "create_office_documents_batch",
    "Mail-merge many docx/pptx/xlsx files from one template and a list of records.",
  ),
  allowed("read_office_file", "Read and parse an existing office file (.docx/.pptx/.xlsx)."),
  allowed("read_office_template", "List document/presentation templates and their [placeholders]."),
  restricted("edit_document", "Edit an existing Word document (.docx)."),
  restricted("edit_spreadsheet", "Edit an existing Excel spreadsheet (.xlsx)."),
  restricted("edit_presentation", "Edit an existing PowerPoint presentation (.pptx)."),
  allowed("set_chat_summary", "Set this chat's title/summary."),
  allowed("update_todos", "Update the agent's task checklist for this chat."),
  restricted(
    "create_scheduled_task",
    "Create a recurring scheduled task that runs the agent on a prompt.",
  ),
  allowed(
    "list_coworker_bots",
    "List all autonomous coworker bots, their archetypes (Sentinel/Scout/Steward/Operator), schedule, project scope, and status.",
  ),
  restricted(
    "create_coworker_bot",
    "Deploy an autonomous coworker bot (Sentinel=QA/tests, Scout=web/docs research, Steward=code health/linting, Operator=daily workflows) assigned to a specific project or the default workspace.",
  ),
  restricted(
    "run_coworker_bot",
    "Immediately trigger an autonomous mission run for a coworker bot.",
  ),
  allowed(
    "get_coworker_report",
    "Retrieve the execution report, findings, and logs from a coworker bot's latest run.",
  ),
  allowed("list_planner_tasks", "List the current project's Planner (kanban) cards."),
  restricted("create_planner_task", "Create a new card on the project's Planner (kanban board)."),
  restricted(
    "update_planner_task",
    "Update an existing Planner card's status, priority, title, description, or due date.",
  ),
  allowed(
    "list_skills",
    "List every saved skill by name with its short description of when to use it. Call this to check whether a saved skill matches the current task before starting from scratch.",
  ),
  allowed(
    "read_skill",
    "Load one saved skill's full instructions by name. Call this right before you need to follow it — only load a skill for the step that actually needs it, not preemptively for the whole conversation.",
  ),
  restricted(
    "create_skill",
    "Save a new reusable skill (a name, a short description of when to use it, and the full instructions) so future tasks can reuse it. Use this when the user asks you to remember a workflow as a skill, or after working out a non-obvious multi-step approach worth reusing.",
  ),
  restricted(
    "update_skill",
    "Update an existing saved skill's name, description, or instructions.",
  ),
  restricted("delete_skill", "Permanently delete a saved skill."),
  allowed("web_search", "Search the web for information."),
  allowed("web_fetch", "Fetch the contents of a URL."),
  allowed("web_crawl", "Crawl a website starting from a URL and collect page contents."),
  allowed(
    "browser_automation",
    "Discover and run mapped-element operations in Studio's embedded browser. The single dispatcher keeps browser schemas out of unrelated requests.",
  ),
];

/**
 * Spares a search through the array for each lookup. A name that isn't in the catalog gives
 * undefined, so a caller has to handle that case. The map must stand below the array, because it
 * is filled while the module loads and a const can't be read before its own line has run. It is
 * filled just once, so an entry added to the array at run time would be missing here. The
 * read-only type stops callers from adding or removing entries, but exists only at compile time.
 */
export const agentToolCatalogByName: ReadonlyMap<string, AgentToolCatalogEntry> = new Map(
  agentToolCatalog.map((entry) => [entry.name, entry]),
);
