/*
 * Holds the database that the migrations build against the Drizzle schema module, then checks what
 * the tables do by themselves. Every test starts from a new in-memory database. The first test
 * compares structures only; the later ones share the rows of `sample`, which an inner hook inserts
 * after the outer one has opened the database. They run plain SQL, so that constraints, foreign
 * keys, defaults and triggers answer and not application code.
 */
import { readFileSync } from "node:fs";
import Sqlite from "better-sqlite3";
import { generateSQLiteDrizzleJson, generateSQLiteMigration } from "drizzle-kit/api";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { closeDatabase, db, initializeDatabase } from "./index.ts";
import * as schema from "./schema/index.ts";

// Vitest would call a function that a hook returns as its cleanup, so `void` drops the result.
beforeEach(() => void initializeDatabase(":memory:"));
afterEach(closeDatabase);

/**
 * `exec` takes many statements in one string, which `sample` needs, and returns no rows.
 */
const run = (sql: string) => db.$client.exec(sql);
/**
 * `pluck` reduces each row to its first column: `[3]` instead of `[{ id: 3 }]`.
 */
const column = (sql: string) => db.$client.prepare(sql).pluck().all();

test("the migrations lead to exactly the tables of the schema module", async () => {
  const current = await generateSQLiteDrizzleJson({ ...schema });
  const meta = new URL("../../../migrations/meta/", import.meta.url);
  const journal = JSON.parse(readFileSync(new URL("_journal.json", meta), "utf8"));
  // Snapshot names have four digits: an `idx` of 7 leads to `0007_snapshot.json`.
  const last = `${String(journal.entries.at(-1).idx).padStart(4, "0")}_snapshot.json`;
  const recorded = JSON.parse(readFileSync(new URL(last, meta), "utf8"));
  // No statements are left between the last snapshot and the module. A table changed without a
  // generated migration fails here.
  expect(await generateSQLiteMigration(recorded, current)).toEqual([]);

  const direct = new Sqlite(":memory:");
  // The snapshot does not show what the SQL of the migrations really does, so a second database is
  // built from the module alone: starting from no tables, the difference is every CREATE
  // statement.
  for (const sql of await generateSQLiteMigration({ ...current, tables: {} }, current)) {
    direct.exec(sql);
  }
  // Only tables of the module are compared. `chat_search_fts`, which a migration makes by hand,
  // stays out.
  const tables = Object.keys(current.tables).toSorted();
  expect(structure(db.$client, tables)).toEqual(structure(direct, tables));
});

function structure(database: Sqlite.Database, tables: string[]) {
  const all = (sql: string, ...values: string[]) => database.prepare(sql).all(...values);
  return tables.map((table) => ({
    table,
    columns: all("SELECT * FROM pragma_table_info(?)", table),
    keys: all(
      `SELECT "from", "table", "to", on_update, on_delete
       FROM pragma_foreign_key_list(?) ORDER BY "from"`,
      table,
    ),
    indexes: all(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = ? ORDER BY name",
      table,
    ),
  }));
}

/**
 * Parents come before the rows that refer to them. The near-duplicates are meant to be accepted:
 * 'q1' answers in two chats, 'abc' is a commit of two apps, and two servers have no slug, since a
 * unique index takes NULLs as distinct. Chats 1 and 2 belong to app 1 and chat 3 to app 2, so a
 * deletion has something to spare.
 */
const sample = `
  INSERT INTO app_collections (id, name) VALUES (1, 'Work');
  INSERT INTO apps (id, name, path, collection_id) VALUES (1, 'Shop', 'shop', 1), (2, 'Blog', 'b', 1);
  INSERT INTO chats (id, app_id) VALUES (1, 1), (2, 1), (3, 2);
  INSERT INTO messages (id, chat_id, role, content, user_input_request_id)
    VALUES (1, 1, 'user', 'Hi', 'q1'), (2, 1, 'user', 'Hi', NULL), (3, 3, 'user', 'Hi', 'q1');
  INSERT INTO versions (app_id, commit_hash) VALUES (1, 'abc'), (2, 'abc');
  INSERT INTO security_fix_chats (app_id, review_chat_id, finding_key, fix_chat_id)
    VALUES (1, 1, 'xss', 2);
  INSERT INTO language_model_providers (id, name, api_base_url) VALUES ('custom::a', 'A', 'x');
  INSERT INTO language_models (id, display_name, api_name, builtin_provider_id, custom_provider_id)
    VALUES (1, 'A', 'a', NULL, 'custom::a'), (2, 'B', 'b', 'openai', NULL);
  INSERT INTO mcp_servers (id, name, transport, catalog_slug)
    VALUES (1, 'Files', 'stdio', 'files'), (2, 'One', 'http', NULL), (3, 'Two', 'http', NULL);
  INSERT INTO mcp_tool_consents (server_id, tool_name) VALUES (1, 'read');
  INSERT INTO tasks (id, title, prompt, project_id, last_chat_id)
    VALUES (1, 'Test', 'Run the tests', 1, 1);
  INSERT INTO planner_tasks (id, app_id, title) VALUES (1, 1, 'Ship');
  INSERT INTO worker_personas (id, name, role, system_prompt) VALUES (1, 'Ada', 'dev', 'x');
  INSERT INTO worker_runs (id, project_id, chat_id, goal, total_steps) VALUES (1, 1, 1, 'Ship', 1);
  INSERT INTO worker_run_steps (id, run_id, step_index, persona_id, persona_name, persona_role,
    instructions, message_id) VALUES (1, 1, 0, 1, 'Ada', 'dev', 'x', 1);
  INSERT INTO worker_proposals (id, project_id, run_id, execution_run_id, summary)
    VALUES (1, 1, 1, 1, 'x'), (2, NULL, 1, 1, 'y');
  INSERT INTO worker_planning (project_id) VALUES (1);
  INSERT INTO agent_tasks (id, chat_id, description, role, dependencies, context_budget,
    output_budget, execution_budget) VALUES ('t', 1, 'x', 'tester', '[]', 1, 1, 1);
  INSERT INTO agent_artifacts (task_id, result) VALUES ('t', '{}');
  INSERT INTO agent_events (task_id, event_type) VALUES ('t', 'start');
  INSERT INTO agent_messages (task_id, content) VALUES ('t', 'x');
`;

describe("with one row of everything", () => {
  beforeEach(() => void run(sample));

  // Each statement breaks one unique index. The update of messages fails because messages 1 and 2
  // are both in chat 1.
  test.each([
    ["a second default chat project", "UPDATE apps SET is_default_chat_project = 1"],
    ["a collection's name", "INSERT INTO app_collections (name) VALUES ('Work')"],
    ["a commit of an app", "INSERT INTO versions (app_id, commit_hash) VALUES (1, 'abc')"],
    ["an answer to a question", "UPDATE messages SET user_input_request_id = 'q1'"],
    ["a tool's consent", "INSERT INTO mcp_tool_consents (server_id, tool_name) VALUES (1, 'read')"],
    ["a catalog entry", "UPDATE mcp_servers SET catalog_slug = 'files'"],
    ["a project's planning", "INSERT INTO worker_planning (project_id) VALUES (1)"],
  ])("%s is refused when it is there already", (_what, sql) => {
    expect(() => run(sql)).toThrow("UNIQUE constraint failed");
  });

  // Each key completes a SELECT, and its value is what that must still return. An empty list means
  // that the rows went along, null that a row stayed and lost its reference. Deleting app 1 leaves
  // proposal 2, which has no project, and clears the project of the run.
  test.each<[deleted: string, left: Record<string, unknown[]>]>([
    [
      "apps WHERE id = 1",
      {
        "id FROM chats": [3],
        "id FROM messages": [3],
        "app_id FROM versions": [2],
        "id FROM security_fix_chats": [],
        "project_id FROM tasks": [null],
        "app_id FROM planner_tasks": [null],
        "project_id FROM worker_runs": [null],
        "id FROM worker_proposals": [2],
        "id FROM worker_planning": [],
      },
    ],
    [
      "chats WHERE id = 1",
      {
        "id FROM security_fix_chats": [],
        "chat_id FROM worker_runs": [null],
        "chat_id FROM agent_tasks": [null],
        "message_id FROM worker_run_steps": [null],
        "last_chat_id FROM tasks": [null],
      },
    ],
    ["chats WHERE id = 2", { "id FROM security_fix_chats": [] }],
    ["app_collections", { "collection_id FROM apps": [null, null] }],
    ["language_model_providers", { "id FROM language_models": [2] }],
    ["mcp_servers WHERE id = 1", { "id FROM mcp_tool_consents": [] }],
    ["worker_personas", { "persona_id FROM worker_run_steps": [null] }],
    [
      "worker_runs",
      {
        "id FROM worker_run_steps": [],
        "run_id FROM worker_proposals": [null, null],
        "execution_run_id FROM worker_proposals": [null, null],
      },
    ],
    [
      "agent_tasks",
      {
        "id FROM agent_artifacts": [],
        "id FROM agent_messages": [],
        "task_id FROM agent_events": [null],
      },
    ],
  ])("DELETE FROM %s", (deleted, left) => {
    run(`DELETE FROM ${deleted}`);
    // The queries need no ORDER BY: no expected list holds two different values.
    const found = Object.keys(left).map((rows) => [rows, column(`SELECT ${rows}`)]);
    expect(Object.fromEntries(found)).toEqual(left);
  });

  test("defaults and stored forms", () => {
    // The sample leaves these columns out, so the values come from the defaults in the database.
    expect(db.query.tasks.findFirst().sync()).toMatchObject({
      enabled: true,
      botType: "custom",
      role: "executor",
      lastStatus: "idle",
    });
    expect(db.query.mcpToolConsents.findFirst().sync()?.consent).toBe("ask");
    expect(db.query.workerPersonas.findFirst().sync()).toMatchObject({
      avatar: "🤖",
      temperature: 0.3,
      capabilities: [],
    });
    // A default in the wrong unit would miss the present by far more than a minute. A missing row
    // gives NaN, which fails too.
    const age = Date.now() - Number(db.query.apps.findFirst().sync()?.createdAt);
    expect(age).toBeGreaterThanOrEqual(0);
    expect(age).toBeLessThan(60_000);
  });

  test("the search queues follow messages and chats", () => {
    const messages = () => column("SELECT message_id FROM chat_search_dirty_messages");
    const chats = () => column("SELECT chat_id FROM chat_search_dirty_chats");
    const documents = () => column("SELECT rowid FROM chat_search_fts WHERE body MATCH 'uber'");
    expect(messages()).toEqual([1, 2, 3]);

    // What an indexer does.
    run(`
      INSERT INTO chat_search_fts (rowid, body, chat_id) VALUES (1, 'über', 1), (3, 'Uber', 3);
      DELETE FROM chat_search_dirty_messages;
    `);
    expect(documents()).toEqual([1, 3]);

    // Neither column is part of the searched text, so nothing is queued.
    run("UPDATE messages SET output_tokens_used = 5, commit_hash = 'abc'");
    expect(messages()).toEqual([]);
    run("UPDATE messages SET content = 'a' WHERE id = 1");
    run("UPDATE messages SET content = 'b' WHERE id = 1");
    // Two edits before the indexer comes leave one entry, and the second does not fail on the
    // primary key.
    expect(messages()).toEqual([1]);
    run("UPDATE chats SET title = 'Cart' WHERE id = 1");
    expect(chats()).toEqual([1]);

    run("DELETE FROM chats WHERE id = 1");
    // Message 1 and chat 1 were both queued. The deletion takes their entries and the document of
    // message 1 at once, without an indexer.
    expect([messages(), chats(), documents()]).toEqual([[], [], [3]]);
  });
});
