/*
 * Drives the `spawn_subagent` tool from end to end against a scripted runtime and a scripted
 * model, and checks what the caller gets back. Most tests hand over a script that emits session
 * events, while the test body plays the user and answers the consent requests. Model, host and
 * runtime state are shared between tests, so the hooks restore the settings a test may change and
 * demand that no session or runtime is left over. The last test calls the permission builder
 * directly.
 */
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { scriptedRuntime, type ScriptedSession } from "../../test-support/scripted-runtime.ts";
import { startTestTurn } from "../../test-support/test-turn.ts";
import { buildOpenCodePermissions } from "./permissions.ts";
import { closeOpenCodeRuntime } from "./shared-runtime.ts";

const model = scriptModel();
const host = startTestHost();

beforeEach(() => {
  vi.stubEnv(
    "VELKRIN_STUDIO_AGENT_RUNTIME_MODULE",
    join(import.meta.dirname, "../../test-support/scripted-runtime.ts"),
  );
  // One test below turns this off; a leftover `false` would send the scripts of later tests to the
  // built-in loop.
  scriptedRuntime.hasBuiltInProvider = true;
});
afterEach(async () => {
  vi.unstubAllEnvs();
  // The runtime outlives its sessions, so it has to be closed before both counts can be zero.
  await closeOpenCodeRuntime();
  expect([scriptedRuntime.sessions.size, scriptedRuntime.openRuntimes]).toEqual([0, 0]);
});

function spawn(execute: (session: ScriptedSession) => Promise<void> | void, input = {}) {
  // There is one script at a time: a second spawn replaces it, so a test awaits one result before
  // it spawns again.
  scriptedRuntime.execute = async (session) => execute(session);
  // Three cases for the masking: a short value, an empty one, and one that is longer than a search
  // shows.
  const app = host.addApp({ ".env": `KEY=live-1\nB=\nLONG=${"x".repeat(3000)}` });
  const turn = startTestTurn(host, app);
  return {
    app,
    turn,
    result: turn.callForJson("spawn_subagent", { description: "Do it", ...input }),
  };
}

/**
 * `executed` is what marks the session as having consequences. The line break in the text lets a
 * test see that previews come out on one line.
 */
const runTool = ({ emit }: ScriptedSession) => {
  emit("session.tool.input.started", { id: "1", name: "edit" });
  emit("session.tool.success", { id: "1", content: [{ text: "Changed\n a.ts" }], executed: true });
};
const fail = ({ emit }: ScriptedSession) => emit("session.execution.failed", { error: "Broke" });

test("a session calls our model with the role's limits, asks the user, and becomes the result", async () => {
  model.reply("From our model");
  const { turn, result } = spawn(async ({ language, text, emit, askPermission }) => {
    const reply = await language?.doGenerate({
      prompt: [{ role: "user", content: [{ type: "text", text }] }],
      maxOutputTokens: 99_999,
    });
    // Ordinal 2 is sent before ordinal 1, yet the expected result begins with the model's text:
    // the ordinals decide, not the arrival. The text sent here is the runner's answer to the
    // permission question, "once".
    emit("session.text.ended", { ordinal: 2, text: String(await askPermission("edit", ["a.ts"])) });
    for (const part of reply?.content ?? [])
      if (part.type === "text") emit("session.text.delta", { ordinal: 1, delta: part.text });
    emit("session.step.ended", { tokens: { input: 7, output: 3 } });
    emit("session.execution.succeeded", {});
  });
  expect(await turn.nextRequest({ kind: "agent-consent", decision: "accept-once" })).toMatchObject({
    toolName: "opencode:edit",
    inputPreview: "a.ts",
  });
  expect(await result).toMatchObject({
    status: "complete",
    outputs: { result: "From our model\n\nonce" },
    inputTokens: 7,
    outputTokens: 3,
  });
  // The script asked for 99,999 tokens. The subtask's own call settings override that, so 24,192
  // reaches the model.
  expect(model.requests).toMatchObject([
    {
      max_tokens: 24_192,
      messages: [{ content: expect.stringMatching(/--- ASSIGNED SUBTASK ---\nDo it\n/) }],
    },
  ]);
  expect(turn.onFilesChanged).toHaveBeenCalled();
});

test("neither our model nor the result is shown the secrets of files", async () => {
  model.reply("Read");
  // The search cuts LONG after 2,000 of its 3,000 characters, so the beginning of a secret must be
  // masked as well. The shorter `live` in a.ts has to stay readable.
  const found = `.env\n  1: KEY=live-1\n  3: LONG=${"x".repeat(2000)}...\na.ts\n  7: const KEY=live`;
  const { result } = spawn(async ({ language, emit }) => {
    const call = { toolCallId: "1", toolName: "grep" };
    await language?.doGenerate({
      prompt: [
        { role: "user", content: [{ type: "text", text: "Search" }] },
        { role: "assistant", content: [{ type: "tool-call", ...call, input: {} }] },
        {
          role: "tool",
          content: [{ type: "tool-result", ...call, output: { type: "text", value: found } }],
        },
      ],
    });
    emit("session.tool.success", { id: "1", content: [{ text: found }], executed: true });
    emit("session.execution.succeeded", {});
  });
  // One pattern fits both places: `\s+` accepts the spaces of a preview as well as line breaks,
  // and `^.*` accepts the `1. unknown: ` of the action list, where no event has named the tool.
  const shown =
    /^.*\.env\s+1: KEY=\[redacted-\w{6}\]\s+3: LONG=\[redacted-\w{6}\]\s+a\.ts\s+7: const KEY=live$/m;
  expect(await result).toMatchObject({
    outputs: { result: expect.stringMatching(shown) },
  });
  expect(model.requests[0]?.messages.at(-1)).toMatchObject({
    role: "tool",
    content: expect.stringMatching(shown),
  });
});

test("nobody else writes files while a session carries out an edit", async () => {
  const steps: string[] = [];
  const { app, turn, result } = spawn(async (session) => {
    await session.askPermission("edit", ["a.ts"]);
    const edit = { appId: app.id, filePath: "README.md", content: "Mine" };
    const saved = host.window
      .request(appContracts.editAppFile, edit)
      .then(() => steps.push("saved"));
    // Gives the save 200 ms to slip in, which would put "saved" first. Awaiting the save alone
    // would hang, since it is held back until `runTool` reports the end of the edit.
    await Promise.race([saved, wait(200)]);
    steps.push("edited");
    runTool(session);
    await saved;
    session.emit("session.text.ended", { ordinal: 1, text: "Done" });
    session.emit("session.execution.succeeded", {});
  });
  await turn.nextRequest({ kind: "agent-consent", decision: "accept-once" });
  expect(await result).toMatchObject({ status: "complete" });
  expect(steps).toEqual(["edited", "saved"]);
});

test("a session is interrupted at the step limit, and by a cancel", async () => {
  const limited = spawn(
    (session) => {
      // No text is emitted, so the result falls back to the list of actions; the single step that
      // ends then reaches `max_steps: 1`.
      runTool(session);
      session.emit("session.step.ended", { tokens: { input: 1, output: 1 } });
    },
    { max_steps: 1 },
  );
  expect(await limited.result).toMatchObject({
    status: "partial",
    notes: "OpenCode reached the 1-step limit.",
    outputs: { result: "OpenCode completed these tool actions:\n1. edit: Changed a.ts" },
  });

  // The script may refer to `cancelled` because it runs only after `spawn` has returned.
  const cancelled = spawn(() => cancelled.turn.cancel());
  expect(await cancelled.result).toMatchObject({
    status: "blocked",
    outputs: { error: "OpenCode execution was aborted" },
  });
});

test("the built-in loop takes over only while nothing has happened", async () => {
  // One reply for each of the two spawns that end in the built-in loop.
  model.reply("Built in", "Built in");
  scriptedRuntime.hasBuiltInProvider = false;
  expect(await spawn(runTool).result).toMatchObject({ outputs: { result: "Built in" } });
  scriptedRuntime.hasBuiltInProvider = true;
  // `fail` alone runs no tool and refuses nothing, so the subtask can be started over.
  expect(await spawn(fail).result).toMatchObject({ outputs: { result: "Built in" } });

  const blocked = { status: "blocked", outputs: { error: "OpenCode execution failed: Broke" } };
  expect(
    await spawn((session) => [runTool, fail].forEach((step) => step(session))).result,
  ).toMatchObject(blocked);
  // No tool runs here, but the user's refusal counts as a consequence too, so the failure is
  // reported instead of starting over.
  const declined = spawn((session) => session.askPermission("shell", []).then(() => fail(session)));
  await declined.turn.nextRequest({ kind: "agent-consent", decision: "decline" });
  expect(await declined.result).toMatchObject(blocked);
});

test.each([
  { mcp_servers: ["docs"] },
  { tool_allowlist: ["grep", "git_log"] },
  { mission_slug: "launch" },
])("%j rules the runtime out", async (input) => {
  expect(await spawn(fail, input).result).toMatchObject({ status: "complete" });
  // The status alone would prove little, since a script that only fails is passed to the built-in
  // loop anyway. A runtime that had been started would still be open at this point.
  expect(scriptedRuntime.openRuntimes).toBe(0);
});

test("the permissions follow the role and the file scope", () => {
  // The slice drops the four denials that open the rules of each role.
  const rulesOf = (role: "explorer" | "executor" | "tester", allowedFiles?: string[]) =>
    buildOpenCodePermissions({ role, allowedFiles, workspacePath: "/app" })
      .slice(4)
      .map(({ action, resource, effect }) => `${effect} ${action} ${resource}`);
  const names = ["/app/src", "/app/src/*", "src", "src/*"];
  // `../other` resolves to `/other`, outside the workspace `/app`, and so gets no rule.
  expect(rulesOf("executor", ["src", "../other"])).toEqual([
    ...names.map((name) => `allow read ${name}`),
    ...names.map((name) => `ask edit ${name}`),
  ]);
  // An empty scope is still a scope: only the denials remain, and no file may be read.
  expect(rulesOf("executor", [])).toEqual([]);
  // `.env.example` also matches `*.env.*`, which asks. As the later rule decides, this one has to
  // come after it.
  expect(rulesOf("explorer").at(-1)).toBe("allow read *.env.example");
  expect(rulesOf("tester")).toEqual([...rulesOf("explorer"), "ask shell *"]);
});
