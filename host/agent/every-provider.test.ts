/*
 * Runs agent turns against a mock of the providers' services and checks both the answers shown and
 * the requests sent. The first test repeats one conversation for each provider: a tool call, an
 * answer, then a second turn that needs the stored steps of the first. The second test looks at
 * the cache marks in a single Anthropic request.
 */
import { keysFor, loginShell, startModelTests } from "#host/models/test-support/model-calls.ts";
import { expect, test, vi } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";

const { mock, host, calls } = startModelTests();

// Each library converts the tools' schemas, and reads the stored steps back, in a way of its own.
test.each([
  ["openai", "gpt-5.5"],
  ["anthropic", "claude-opus-4-8"],
  ["google", "gemini-3.5-flash"],
  ["vertex", "gemini-2.5-pro"],
  ["openrouter", "z-ai/glm-5"],
  ["azure", "gpt-5.1"],
  ["xai", "grok-4"],
  ["bedrock", "us.anthropic.claude-sonnet-4-5-20250929-v1:0"],
  ["minimax", "MiniMax-M2.7"],
  ["ollama", "qwen3"],
  ["lmstudio", "scripted"],
  ["auto", "free"],
])("%s runs an agent turn with the real tools, and the turn after it", async (provider, name) => {
  vi.stubEnv("GOOGLE_VERTEX_API_KEY", "in-place-of-a-sign-in");
  loginShell.AZURE_RESOURCE_NAME = "resource";
  writeSettings({
    selectedModel: { provider, name },
    providerSettings: {
      ...keysFor(provider, "openrouter"),
      vertex: { projectId: "p", location: "global" },
    },
  });
  // For these two no reasoning is scripted, and the pattern below then starts with an empty
  // string, so that only the answer has to match.
  const reasoning = provider === "xai" || provider === "bedrock" ? undefined : "Let me see.";
  const toolCalls = [{ name: "read_file", arguments: '{"file_path":"note.txt"}' }];
  mock.on({ userMessage: "Thanks" }, { content: "You are welcome." });
  // The step finishes with "stop" although it calls a tool, so the turn has to go on because of
  // the call, whatever the finish reason says.
  mock.on({ hasToolResult: false }, { finishReason: "stop", toolCalls });
  mock.on({ hasToolResult: true }, { content: "It is about tides.", reasoning });
  const app = host.addApp({ "note.txt": "High water at noon" });
  const chat = await TestChat.open(host.window, host.addChat(app.id, { chatMode: "local-agent" }));

  expect(await chat.send("Read the note")).toMatchObject({ outcome: "completed" });
  expect(await chat.answer()).toMatch(new RegExp(`${reasoning ?? ""}.*It is about tides`, "s"));
  expect(await chat.send("Thanks")).toMatchObject({ outcome: "completed" });
  expect(await chat.answer()).toBe("You are welcome.");
  // Requests to /api/show ask about a model and are no part of the conversation. Three remain: the
  // tool call, the answer after its result, and the reply to "Thanks".
  const answered = calls().filter(({ path }) => !path.endsWith("/api/show"));
  expect(answered).toHaveLength(3);
  expect(JSON.stringify(answered[2]?.body)).toContain("High water at noon");
});

test("Anthropic is told where the parts end that the next request repeats", async () => {
  const selectedModel = { provider: "anthropic", name: "claude-opus-4-8" };
  writeSettings({ selectedModel, providerSettings: keysFor("anthropic") });
  mock.on({}, { content: "Hello." });
  const app = host.addApp({ "src/a.ts": "a" });
  const chat = await TestChat.open(host.window, host.addChat(app.id, { chatMode: "build" }));
  await chat.send("Hello");
  const body = JSON.stringify(calls()[0]?.body);
  expect(body.match(/","cache_control"/g)).toHaveLength(2);
  // Excluding braces keeps the match within one JSON object, so the mark must sit on the very part
  // that holds the codebase.
  expect(body).toMatch(/This is my codebase\.[^{}]*"cache_control"/);
});
