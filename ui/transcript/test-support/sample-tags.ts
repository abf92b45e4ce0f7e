/*
 * Builds the response-tag text that tests and the gallery pass to the message code. Most samples
 * come from the shared formatter, while the two thinking samples are written out by hand.
 * `toolCall` and `toolResult` make the two halves of a tool call, which are joined by
 * concatenation and matched later through their id. `unclosed` imitates a stream by cutting a
 * sample at its last closing tag, so in a call followed by its result the call stays complete and
 * the result is left open. Each sample is meant as a message of its own, which is why many can
 * reuse the id "a".
 */
import type { AppBlueprint } from "#bridge/contracts/app-blueprint.ts";
import { formatResponseTag as tag } from "#bridge/shared/response-tags/format.ts";

/**
 * Shared body of the write, edit and generate-test samples. It holds arrows, quotes and a
 * self-closing element, so these samples also carry code that resembles markup inside a tag. It
 * has no closing tag of its own.
 */
const code = `export function TideTable({ tides }: Props) {
  const high = tides.filter((t) => t.kind === "high");
  return <SessionRows highWater={high} />;
}`;
/**
 * One column per line, name first. Four schema samples share it: the whole database, a single
 * table, and the Supabase and Neon variants.
 */
const columns = "id bigint primary key\nheight numeric";

/**
 * The tag is formatted without a body, and the JSON input then goes in at the first `><`, where
 * the opening tag meets the closing one. With an input of {} the body becomes a line break, {} and
 * another line break. The replacement is a function because a plain string would have patterns
 * such as `$&` in the JSON expanded by `replace`. `attributes` is spread last, so it can add
 * "not-begun" or override the empty server, as the sample with server "harbour" does.
 */
export const toolCall = (id: string, tool: string, input: object, attributes = {}) =>
  tag("mcp-tool-call", { server: "", tool, "call-id": id, ...attributes }).replace(
    "><",
    () => `>\n${JSON.stringify(input)}\n<`,
  );
/**
 * Belongs to the call with the same id in the same message. The attributes decide how the call
 * ended: "was-refused" gives "skipped", "is-error" gives "aborted", and neither gives "finished".
 * An empty `result` still counts as a result, since the presence of the tag is what matters. The
 * sample of a lone result is formatted directly instead, because it must have no call id.
 */
export const toolResult = (id: string, result: string, attributes = {}) =>
  tag("mcp-tool-result", { "call-id": id, ...attributes }, result);

/**
 * Goes as JSON into the result of the `spawn_subagent` sample. The partial outcome is recorded in
 * this body alone: the tag has no "is-error", so `toolCallState` reports that call as "finished"
 * although the status here is "partial".
 */
const subagentResult = {
  status: "partial",
  outputs: { result: "Two of three pages are done." },
  notes: "Ran out of steps.",
  model: "small",
  inputTokens: 1200,
  outputTokens: 34,
  costUsd: 0.01234,
  actionsTaken: [{ tool: "read_file", input: { path: "a.ts" } }],
};
/**
 * Body of the git status sample, serialised as JSON. The tag carries its counts as separate
 * attributes, so editing these lists does not change them.
 */
const gitStatus = {
  branch: "main",
  staged: ["a.ts"],
  unstaged: ["b.ts"],
  untracked: [],
  conflicted: [],
};

/** One finished example of every card, and one more of each that has several faces. */
export const sampleTags = {
  think:
    "<think>**Reading the gauge**\n\nThe gauge answers once an hour, so I keep its last value.</think>",
  tokenSavings:
    "<think>velkrin-studio-token-savings?original-tokens=12000&smart-context-tokens=3000</think>",
  write: tag(
    "write",
    { path: "src/components/TideTable.tsx", description: "Lists the tides" },
    code,
  ),
  generateTest: tag("generate-test", { path: "e2e-tests/tides.spec.ts" }, code),
  edit: tag("edit", { path: "src/pages/Index.tsx", description: "Shows the table" }, code),
  searchReplace: tag(
    "search-replace",
    { path: "src/App.tsx" },
    "<<<<<<< SEARCH\nconst near = 30;\n=======\nconst near = 45;\n>>>>>>> REPLACE",
  ),
  rename: tag("rename", { from: "src/Tide.tsx", to: "src/TideTable.tsx" }),
  copy: tag("copy", { from: ".morvint/media/a1.png", to: "public/logo.png" }),
  delete: tag("delete", { path: "src/old.ts" }),
  addDependency: tag("add-dependency", { packages: "date-fns@4, @tanstack/react-query@5" }),
  executeSql: tag("execute-sql", { description: "Drop the old table" }, "drop table tides;"),
  addIntegration: tag("add-integration", {}, "Bookings need a database."),
  enableNitro: tag("enable-nitro"),
  databaseSchema: tag("database-schema", {}, columns),
  tableSchema: tag("db-table-schema", { table: "tides" }, columns),
  supabaseTables: tag("supabase-table-schema", {}, columns),
  neonTables: tag("neon-table-schema", {}, columns),
  supabaseProject: tag("supabase-project-info", {}, "region: eu-north-1"),
  neonProject: tag("neon-project-info", {}, "region: eu-north-1"),
  read: tag("read", { path: "src/lib/gauge.ts", end_line: 20, app_name: "Harbour" }),
  readLogs: tag("read-logs", { count: 50, type: "all", level: "error" }, "[error] gauge is down"),
  readGuide: tag("read-guide", { name: "add-authentication" }, "Sign in with a link."),
  listFiles: tag(
    "list-files",
    { directory: "src", recursive: "true", include_hidden: "true" },
    "App.tsx\nmain.tsx",
  ),
  grep: tag(
    "grep",
    { query: "isNear", include: "*.ts", count: 20, total: 57, truncated: "true" },
    "gauge.ts:3: isNear",
  ),
  exploreCode: tag("explore-code", { query: "tides", files: 1, index_ms: 12 }, "## gauge.ts"),
  codeSearch: tag("code-search", { query: "where tides are read" }, "src/lib/gauge.ts"),
  codeSearchResult: tag("code-search-result", {}, "> found\nsrc/lib/gauge.ts\n\nREADME.md"),
  codebaseContext: tag("codebase-context", { files: "src/App.tsx" }),
  gitStatus: tag(
    "git",
    { detail_format: "status", changed_count: 3, untracked_count: 2 },
    JSON.stringify(gitStatus),
  ),
  gitCommit: tag(
    "git",
    {
      operation: "show_commit",
      revision: "0123456789abcdef",
      file_count: 1,
      additions: 4,
      deletions: 2,
    },
    "+ a",
  ),
  gitRestore: tag("git", { operation: "restore_file", path: "a.ts", not_staged: "true" }),
  officeFile: tag("office-file", { path: "reports/tides.xlsx" }),
  searchChats: tag(
    "search-chats",
    { query: "gauge", "result-count": 0, "index-status": "indexing" },
    "none",
  ),
  readChat: tag("read-chat", { "chat-id": 4, range: "1-20" }, "user: hello"),
  exploreChatHistory: tag(
    "explore-chat-history",
    { chats: 1, evidence: 3, outcome: "partial" },
    "Some of it.",
  ),
  webSearch: tag("web-search", { query: "tide api" }, "Three services."),
  webSearchResult: tag("web-search-result", {}, "- [Gauge](https://example.org)"),
  webCrawl: tag("web-crawl", {}, "https://example.org"),
  webFetch: tag("web-fetch", {}, "https://example.org/gauge"),
  image: tag("image-generation", { prompt: "A sauna by the sea", path: "../sauna.png" }),
  video: tag("video-generation", { prompt: "Waves", path: "../waves.mp4" }),
  toolCall:
    toolCall(
      "a",
      "read_gauge",
      { station: "havneby" },
      { server: "harbour", "auto-approved-reason": "It only reads." },
    ) + toolResult("a", '{"height":0.4}'),
  failedToolCall:
    toolCall("a", "write_file", { path: "a.ts" }) +
    toolResult("a", "No space left", { "is-error": "true" }),
  subagent:
    toolCall("a", "spawn_subagent", {
      description: "Build the pages",
      allowed_files: ["src/pages"],
    }) + toolResult("a", JSON.stringify(subagentResult)),
  loneToolResult: tag(
    "mcp-tool-result",
    { server: "harbour", tool: "read_gauge" },
    '{"height":0.4}',
  ),
  toolSearch: tag(
    "mcp-tool-search",
    { query: "weather", server: "harbour" },
    "No MCP tool matches.",
  ),
  toolSchema: tag("mcp-tool-schema", { tools: "read_gauge" }, "read_gauge(station: string)"),
  script: tag(
    "script",
    { "execution-ms": 42, truncated: "true", "full-output-path": "/out.txt" },
    JSON.stringify({ script: "sum(tides)", output: " " }),
  ),
  error: tag(
    "output",
    { type: "error", message: "Could not write src/App.tsx" },
    "EACCES: permission denied",
  ),
  warning: tag("output", { type: "warning", message: "The package is deprecated" }),
  problemReport: tag(
    "problem-report",
    {},
    `<problem file="src/App.tsx" line="3" column="7" code="2339">No 'at' on Array<Tide>.</problem>`,
  ),
  securityFinding: tag(
    "security-finding",
    { title: "Open bookings table", level: "critical" },
    "**Risk:** anyone can read it.",
  ),
  status: tag("status", { title: "Deploying functions" }, "2 of 2"),
  statusRunning: tag("status", { state: "in-progress" }),
  statusWarning: tag("status", { title: "Deployed with warnings", state: "warning" }),
  statusError: tag("status", { title: "Deployment failed", state: "error" }),
  compaction: tag("compaction", {}, "The user builds a **sauna** site."),
  stepLimit: tag("step-limit", {}, "The turn used up its steps."),
  command: tag("command", { type: "rebuild" }),
  writePlan: tag("write-plan", { summary: "A table of tides on the front page." }),
  exitPlan: tag("exit-plan", { notes: "Start with the gauge." }),
  questionnaire: tag(
    "questionnaire",
    {},
    '<qa question="Which &quot;station&quot;?" type="radio">Havneby</qa><qa question="Anything else?" type="text">No</qa>',
  ),
  blueprint: tag("app-blueprint", { "app-name": "Slipway Sauna" }),
};

/** The text as it is before its last closing tag has arrived. */
export const unclosed = (text: string): string => text.slice(0, text.lastIndexOf("</"));

/**
 * Several values here have to agree with others. The gallery stores this blueprint under its chat
 * and provides the same `requestId` through context, its host offers a theme with the id
 * "default", and the blueprint sample tag repeats the app name. Change them together.
 */
export const sampleBlueprint: AppBlueprint = {
  requestId: "blueprint",
  appName: "Slipway Sauna",
  userPrompt:
    "A booking site for our wood-fired sauna at the old slipway, with today's tide times.",
  attachments: [],
  templateId: "react",
  themeId: "default",
  designDirection: "Deep sea green and **warm amber**, with large, plain type.",
  primaryColor: "#0d4b50",
  visuals: [
    { id: "v1", type: "logo", description: "A flame over waves", prompt: "Flat logo, two colours" },
    { id: "v2", type: "illustration", description: "The sauna at dusk", prompt: "Woodcut style" },
  ],
};
