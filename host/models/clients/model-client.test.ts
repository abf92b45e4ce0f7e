/*
 * Runs whole chat turns against a scripted server and checks both what a turn yields and what was
 * sent for it. A test first scripts the answers with `mock.on` or `server.script`, then awaits
 * `streamTurn`, and last reads `calls()`, the requests that arrived. Saved keys come from
 * `keysFor`, those of the environment from `loginShell`. Several tests compare exact lists or
 * counts of calls, so `calls()` has to start empty in each of them. The last table checks the
 * parsing of an address alone, without a turn.
 */
import { loginShell, keysFor, startModelTests, streamTurn } from "../test-support/model-calls.ts";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { inspect } from "node:util";
import { beforeAll, describe, expect, test, vi } from "vitest";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { normalizeOllamaHost } from "../addresses.ts";

const { mock, server, host, calls, modelsUrl } = startModelTests();
const auto = { provider: "auto", name: "auto" };

/**
 * Scripts a turn of two model requests. The first carries no tool result and is answered with a
 * call of `read_file`; the second carries the result and is answered with the final text. The
 * first answer ends with "stop" although it holds a tool call, so the turn must run the tool
 * because the call is there, whatever the finish reason says.
 */
function scriptToolTurn(reasoning?: string) {
  const toolCalls = [{ name: "read_file", arguments: '{"path":"a.txt"}' }];
  mock.on({ hasToolResult: false }, { finishReason: "stop", toolCalls });
  mock.on({ hasToolResult: true }, { content: "It says hello.", reasoning });
}

// The table below selects this provider as `custom::my-own.example`. The dot in the id matters:
// the client has to rename it before the library can find its options, and without that the
// expected `reasoning_effort` would be absent from the body.
beforeAll(() =>
  host.window.request(languageModelContracts.createCustomProvider, {
    id: "my-own.example",
    name: "Mine",
    apiBaseUrl: modelsUrl(),
  }),
);

describe("a turn with a tool call and reasoning", () => {
  const bearer = (id: string) => ({ authorization: `Bearer key-of-${id}` });
  const chat = "/v1/chat/completions";
  const effort = { reasoning_effort: "low" };

  // Each row gives the wire form that one provider expects for the same turn: its path, the header
  // that holds the key, and how the low effort is spelled. Empty `headers` mark a provider that is
  // called without a key. The name "own " ends with a blank, and the body must hold "own".
  test.each([
    {
      provider: "openai",
      name: "gpt-5.5",
      path: "/v1/responses",
      headers: bearer("openai"),
      body: { reasoning: { effort: "low", summary: "auto" }, store: false },
    },
    {
      provider: "anthropic",
      name: "claude-opus-4-8",
      path: "/v1/messages",
      headers: { "x-api-key": "key-of-anthropic" },
      body: {
        thinking: { type: "adaptive", display: "summarized" },
        output_config: { effort: "low" },
        cache_control: { type: "ephemeral" },
      },
    },
    {
      provider: "google",
      name: "gemini-3.5-flash",
      path: "/v1beta/models/gemini-3.5-flash:streamGenerateContent?alt=sse",
      headers: { "x-goog-api-key": "key-of-google" },
      body: {
        generationConfig: { thinkingConfig: { includeThoughts: true, thinkingLevel: "low" } },
      },
    },
    {
      provider: "openrouter",
      name: "z-ai/glm-5",
      path: `/api${chat}`,
      headers: { ...bearer("openrouter"), "x-openrouter-title": "Morvint Studio" },
      body: { model: "z-ai/glm-5", reasoning: { effort: "low" } },
    },
    {
      provider: "azure",
      name: "gpt-5.1",
      path: "/v1/responses",
      headers: { "api-key": "key-of-azure" },
      body: { reasoning: { effort: "low" } },
    },
    {
      provider: "minimax",
      name: "MiniMax-M2.7",
      path: chat,
      headers: bearer("minimax"),
      body: effort,
    },
    {
      provider: "ollama",
      name: "qwen3",
      path: "/api/chat",
      headers: {},
      body: { think: true, options: { num_ctx: 32_768 } },
    },
    {
      provider: "lmstudio",
      name: "qwen3",
      path: chat,
      headers: {},
      body: { ...effort, stream_options: { include_usage: true } },
    },
    {
      provider: "custom::my-own.example",
      name: "own ",
      path: chat,
      headers: {},
      body: { ...effort, model: "own" },
    },
    // The model server cannot stream reasoning in the protocols of these two.
    {
      provider: "xai",
      name: "grok-4",
      path: "/v1/responses",
      headers: bearer("xai"),
      body: {},
      reasoning: "",
    },
    {
      provider: "bedrock",
      name: "claude",
      path: "/model/claude/converse-stream",
      headers: bearer("bedrock"),
      body: {},
      reasoning: "",
    },
  ])("$provider", async ({ provider, name, path, headers, body, reasoning = "Let me see." }) => {
    // An empty string in a row survives the default "Let me see.", which replaces only undefined.
    // Here it becomes undefined, so the server sends no reasoning, while the turn is still
    // expected to report "".
    scriptToolTurn(reasoning || undefined);
    // Only the Azure client reads this. Without it the azure row would fail before its first
    // request, since `keysFor` is relied on for the key alone.
    loginShell.AZURE_RESOURCE_NAME = "resource";
    const providerSettings = Object.keys(headers).length > 0 ? keysFor(provider) : {};
    expect(await streamTurn({ provider, name }, { providerSettings })).toEqual({
      text: "It says hello.",
      reasoning,
      filesRead: ["a.txt"],
      isEngineEnabled: false,
    });
    // Built-in providers are reached under their own segment, as in `/models/openai/v1/responses`.
    // The custom one was registered with the bare address, so its path is
    // `/models/v1/chat/completions`.
    const ownPath = provider.startsWith("custom") ? "" : `/${provider}`;
    const toModel = calls().filter((call) => call.path === `/models${ownPath}${path}`);
    // One request that gets the tool call and one that brings its result. Filtering by path first
    // keeps other requests to the same server, such as a lookup of a local model, out of the
    // count.
    expect(toModel).toHaveLength(2);
    expect(toModel[0]).toMatchObject({ headers, body });
    // The options meant for the gateway have names that begin with this word. A provider that is
    // called directly must receive none of them, in any request of the turn.
    expect(JSON.stringify(calls())).not.toContain("velkrinStudio");
  });

  test("vertex signs in with the stored credentials", async () => {
    scriptToolTurn("Let me see.");
    // The sign-in takes two steps: the library reads the subject token from this file, then
    // exchanges it at `token_url` for the access token that the model request must carry.
    const file = join(host.home, "subject-token");
    writeFileSync(file, "subject");
    // Unlike a plain service account's, these credentials can name the server that issues tokens.
    const value = JSON.stringify({
      type: "external_account",
      audience: "test",
      subject_token_type: "urn:ietf:params:oauth:token-type:jwt",
      token_url: `${server.url}/token`,
      credential_source: { file },
    });
    server.script(/token/, () => Response.json({ access_token: "signed-in", expires_in: 3600 }));
    const vertex = { projectId: "p", location: "europe-west4", serviceAccountKey: { value } };
    const model = { provider: "vertex", name: "gemini-2.5-pro" };
    expect(await streamTurn(model, { providerSettings: { vertex } })).toMatchObject({
      text: "It says hello.",
      reasoning: "Let me see.",
      filesRead: ["a.txt"],
    });
    // The model request is the first entry, so the token exchange does not show up in `calls()`.
    // This model gets its effort as a budget of 1000 tokens, where the Gemini 3.5 row above gets a
    // level by name.
    expect(calls()[0]).toMatchObject({
      path: "/models/vertex/v1/projects/p/locations/europe-west4/publishers/google/models/gemini-2.5-pro:streamGenerateContent?alt=sse",
      headers: { authorization: "Bearer signed-in" },
      body: {
        generationConfig: { thinkingConfig: { includeThoughts: true, thinkingBudget: 1000 } },
      },
    });
  });
});

describe("auto", () => {
  // The keys are listed with openrouter first to show that the order of the settings does not
  // count: openai wins over anthropic, anthropic over google, and openrouter comes last.
  test.each([
    [["openrouter", "google", "anthropic", "openai"], "gpt-5.5"],
    [["openrouter", "google", "anthropic"], "claude-opus-4-8"],
    [["openrouter", "google"], "gemini-3.5-flash"],
    // A gateway key counts for nothing where there is no gateway.
    [["openrouter", "xai", "auto"], "nvidia/nemotron-3-super-120b-a12b:free"],
  ])("with keys for %j takes %s", async (providers, name) => {
    mock.on({}, { content: "Hi" });
    await streamTurn(auto, { providerSettings: keysFor(...providers) });
    // The whole request is searched, because Google's protocol names the model in the path and the
    // others name it in the body.
    expect(JSON.stringify(calls()[0])).toContain(name);
  });

  test("takes a key from the login shell unless one is saved", async () => {
    mock.on({}, { content: "Hi" });
    // The blank and the line break must be gone from the header, as the expected "from-the-shell"
    // shows.
    loginShell.ANTHROPIC_API_KEY = " from-the-shell\n";
    await streamTurn(auto, {});
    await streamTurn(auto, { providerSettings: keysFor("anthropic") });
    // One request per turn, in the order of the turns: first the key of the shell, then the saved
    // one, which wins although the shell still has its own.
    const keys = calls().map(({ headers }) => headers["x-api-key"]);
    expect(keys).toEqual(["from-the-shell", "key-of-anthropic"]);
  });

  test.each([
    ["free", "openrouter/free", 429, "Slow down"],
    ["auto", "nvidia/nemotron-3-super-120b-a12b:free", 404, "No endpoints found for this model."],
  ])("%s moves on when %s answers with %i", async (name, model, status, message) => {
    // Only the first model of the list is refused; the second rule answers whichever model is
    // tried next. Two calls in total mean that the refused model was not asked again.
    mock.on({ model }, { error: { message }, status });
    mock.on({}, { content: "Hi" });
    const providerSettings = keysFor("openrouter");
    const turn = await streamTurn({ ...auto, name }, { providerSettings });
    expect([turn.text, calls().length]).toEqual(["Hi", 2]);
  });
});

describe("the gateway", () => {
  // The key saved under the provider id "auto" is the gateway's key. It gives access for the other
  // providers too, which have no key of their own here.
  const providerSettings = keysFor("auto");
  const files = [{ path: "a.txt", content: "hello" }];

  // The path depends on the chat mode as well as on the provider: the same OpenAI model uses chat
  // completions in "ask" and responses in "local-agent". The model ids show the gateway's
  // prefixes, and `a/b:free` loses its suffix to become `openrouter/a/b`.
  test.each([
    [
      "openai",
      "gpt-5.5",
      "ask",
      "/chat/completions",
      { model: "gpt-5.5", reasoning_effort: "low" },
    ],
    [
      "openai",
      "gpt-5.5",
      "local-agent",
      "/responses",
      { reasoning: { summary: "detailed", effort: "low" }, store: false },
    ],
    [
      "anthropic",
      "claude-opus-4-8",
      "build",
      "/messages",
      { model: "anthropic/claude-opus-4-8", output_config: { effort: "low" } },
    ],
    [
      "google",
      "gemini-2.5-pro",
      "build",
      "/chat/completions",
      { model: "gemini/gemini-2.5-pro", thinking: { budget_tokens: 1000 } },
    ],
    ["openrouter", "a/b:free", "build", "/chat/completions", { model: "openrouter/a/b" }],
    ["auto", "auto", "build", "/chat/completions", { model: "velkrinStudio/auto" }],
    ["auto", "auto", "local-agent", "/responses", { model: "gpt-5.5" }],
  ] as const)(
    "serves %s %s in %s mode on %s",
    async (provider, name, selectedChatMode, path, body) => {
      // The key alone is not enough; the gateway also needs an address, and this one leads its
      // requests to the scripted server.
      vi.stubEnv("MORVINT_GATEWAY_URL", modelsUrl());
      scriptToolTurn();
      const turn = await streamTurn(
        { provider, name },
        { providerSettings, selectedChatMode, enableProWebSearch: true },
        { velkrinStudioRequestId: "r", files, mentionedAppsCodebases: [] },
      );
      expect(turn).toMatchObject({ text: "It says hello.", isEngineEnabled: true });
      // Arrays must agree in length here, so this also proves that there were exactly two
      // requests. Each gets its own number after the request id: `r:attempt-1`, then
      // `r:attempt-2`.
      expect(calls()).toMatchObject(
        [1, 2].map((attempt) => ({
          path: `/models/v1${path}`,
          headers: {
            authorization: "Bearer key-of-auto",
            "x-velkrinstudio-request-id": `r:attempt-${attempt}`,
          },
          body: { ...body, velkrin_studio_options: { files, app_id: 7, enable_web_search: true } },
        })),
      );
      // The options must travel under their wire names only, and the empty list of mentioned apps
      // must be left out altogether.
      expect(JSON.stringify(calls())).not.toMatch(/velkrinStudioFiles|mentioned_apps/);
    },
  );

  test("receives no files when they are disabled, and no calls of local models", async () => {
    vi.stubEnv("MORVINT_GATEWAY_URL", modelsUrl());
    mock.on({}, { content: "Hi" });
    await streamTurn(auto, { providerSettings }, { files, velkrinStudioDisableFiles: true });
    const local = await streamTurn(
      { provider: "ollama", name: "qwen3" },
      { providerSettings },
      { files },
    );
    expect(local.isEngineEnabled).toBe(false);
    // This covers both turns: the first had its files disabled, the second went to a local model,
    // which gets no files even though a gateway key is saved.
    expect(JSON.stringify(calls())).not.toContain("hello");
  });
});

// Each row lacks something that is needed before a request can be built. In "sk😀" the letters take
// the indexes 0 and 1, so the invalid character is at 2. A string must merely occur in the
// message, but the anchored pattern must match all of it, so no piece of the key text can be
// quoted there.
test.each([
  ["nobody", {}, "Configuration not found for provider: nobody"],
  ["auto", keysFor("xai"), "No API keys available for any model supported by the 'auto' provider."],
  ["azure", keysFor("azure"), "Azure OpenAI resource name is required."],
  ["azure", { azure: { resourceName: "r" } }, "Azure OpenAI API key is required."],
  [
    "openai",
    { openai: { apiKey: { value: "sk😀" } } },
    "OpenAI API key contains an invalid character at index 2 (U+1F600).",
  ],
  [
    "vertex",
    { vertex: { serviceAccountKey: { value: "secret" } } },
    /^The Vertex AI service account key is not valid JSON.$/,
  ],
])("%s with %j fails before any request", async (provider, providerSettings, message) => {
  await expect(streamTurn({ provider, name: "auto" }, { providerSettings })).rejects.toThrow(
    message,
  );
  // Looks at everything the server received, not only at calls of models.
  expect(server.requests).toEqual([]);
});

test("a key that the provider quotes is in no part of the error", async () => {
  mock.on({}, { error: { message: "Incorrect API key: key-of-openai" }, status: 401 });
  // Turns the rejection into a value to inspect. Should the turn succeed, its result lands here
  // instead and the next check fails.
  const error: unknown = await streamTurn(auto, { providerSettings: keysFor("openai") }).catch(
    (e: unknown) => e,
  );
  expect(error).toMatchObject({ message: "Incorrect API key: [redacted]", statusCode: 401 });
  // `inspect` also prints the stack and nested causes, so a copy of the key deep inside the error
  // would be found as well as one in the message.
  expect(inspect(error, { depth: 9 })).not.toContain("key-of-openai");
});

test.each([
  ["", "http://localhost:11434"],
  ["https://gpu.example", "https://gpu.example"],
  ["gpu", "http://gpu:11434"],
  ["gpu:80", "http://gpu:80"],
  ["::1", "http://[::1]:11434"],
  ["[::1]", "http://[::1]:11434"],
  ["[::1]:80", "http://[::1]:80"],
  ["0.0.0.0", "http://127.0.0.1:11434"],
  ["http://0.0.0.0:80", "http://127.0.0.1:80"],
  [":80", "http://127.0.0.1:80"],
])('OLLAMA_HOST "%s" is %s', (value, address) => {
  expect(normalizeOllamaHost(value)).toBe(address);
});
