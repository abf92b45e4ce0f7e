/*
 * Sends one turn per row through a test host to a scripted model and holds the captured request
 * against itself: what the first message names in backticks like a tool must be among the tools
 * sent along, or be a parameter of one. A row can also list names that the prompt has to mention,
 * so that a prompt which lost its teaching does not pass by naming nothing.
 */
import { expect, test } from "vitest";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost } from "#testing/host.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { scriptedModelSelection, scriptModel } from "#testing/scripted-model.ts";

const model = scriptModel();
const host = startTestHost();

/** Written like the names of tools, and none. */
const otherNames = /^(node_modules|source_commit)$/;
const newViteApp = { needsAppBlueprint: true, testingEnabled: true };

test.each<[ChatMode, Partial<AppRecord>, string[], string?]>([
  ["build", newViteApp, []],
  ["ask", newViteApp, []],
  ["plan", newViteApp, ["write_plan", "exit_plan"]],
  ["local-agent", newViteApp, ["write_app_blueprint", "search_replace", "spawn_subagent"]],
  ["local-agent", { type: "chat" }, ["update_todos", "spawn_subagent", "create_skill"]],
  ["ask", { type: "chat" }, ["list_skills", "read_skill"]],
  ["build", { type: "chat" }, []],
  // With a small context window it gets few tools.
  ["local-agent", newViteApp, ["search_replace"], "qwen3"],
  ["ask", newViteApp, [], "qwen3"],
])(
  "the prompt of a %s turn of %j names only what the turn offers",
  async (chatMode, row, taught, modelName = scriptedModelSelection.name) => {
    writeSettings({ selectedModel: { ...scriptedModelSelection, name: modelName } });
    const app = host.addApp({ "vite.config.ts": "" }, row);
    const chat = await TestChat.open(host.window, host.addChat(app.id, { chatMode }));
    model.reply("Hello.");
    await chat.send("Hello");

    const { messages, tools = [] } = model.requests[0] ?? expect.unreachable();
    // A match needs an underscore: `read_skill` in backticks counts, a single word such as `grep`
    // does not.
    const named = JSON.stringify(messages[0]).match(/(?<=`)[a-z]+(_[a-z]+)+(?=`)/g) ?? [];
    const offered = tools.map((tool) => tool.function.name);
    // In the JSON of the tools a parameter is a key with its schema as an object, hence the `:{`
    // after the name.
    const isParameter = (name: string) => JSON.stringify(tools).includes(`"${name}":{`);
    expect(
      named.filter(
        (name) => !offered.includes(name) && !isParameter(name) && !otherNames.test(name),
      ),
    ).toEqual([]);
    expect(named).toEqual(expect.arrayContaining(taught));
  },
);
