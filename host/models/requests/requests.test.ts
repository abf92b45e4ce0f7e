/*
 * Sends the model requests through a window of a test host and checks the answers, the stored
 * state and what reached the server. A local server stands in for the model services: a test gives
 * it fixtures through `mock`, or scripts a path when the reply must hang or have a shape of its
 * own. The helper is imported first because its mock of the login shell has to be in place before
 * a module that reads the shell is loaded.
 */
import { keysFor, loginShell, startModelTests } from "../test-support/model-calls.ts";
import { eq } from "drizzle-orm";
import { describe, expect, test, vi } from "vitest";
import { helpContracts, helpStreamContract } from "#bridge/contracts/help.ts";
import { languageModelContracts as contracts } from "#bridge/contracts/language-model.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import {
  MAX_TRANSCRIPTION_AUDIO_BYTES,
  transcriptionContracts,
} from "#bridge/contracts/transcription.ts";
import { chats, db, languageModels } from "#host/core/database/index.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { hang } from "#testing/services/server.ts";
import { findCatalogModel, resolveModelSelection } from "../catalog/selection.ts";
import { validateProviderApiKey } from "../key-validation.ts";

/**
 * `calls` leaves out requests whose body is not a JSON object, so the transcription test looks in
 * `server.requests` instead.
 */
const { mock, server, host, calls, modelsUrl } = startModelTests();
const { window } = host;

describe("providers and models of the user", () => {
  test("a provider is created once, edited, and deleted with its models", async () => {
    const input = { id: "mine", name: "Mine", apiBaseUrl: "http://a/v1" };
    const providerId = "custom::mine";
    // Entered in place of the base URL. The provider list below must show the base alone, as the
    // suffix is cut off on saving.
    const endpoint = `${input.apiBaseUrl}/chat/completions`;
    await window.request(contracts.createCustomProvider, { ...input, apiBaseUrl: endpoint });
    await expect(window.request(contracts.createCustomProvider, input)).rejects.toMatchObject({
      kind: "conflict",
    });
    // The second mistake comes with the ID `mine`, which is already taken, and is still a
    // validation error: the patterns are checked before the insert can meet a conflict.
    for (const mistake of [{ id: "my own" }, { apiBaseUrl: "localhost:1234/v1" }])
      await expect(
        window.request(contracts.createCustomProvider, { ...input, ...mistake }),
      ).rejects.toMatchObject({ kind: "validation" });
    // The edit names the provider by its bare ID `mine`, while the list, its models and the
    // settings know it as `custom::mine`.
    await window.request(contracts.editCustomProvider, {
      ...input,
      apiBaseUrl: endpoint,
      envVarName: "MY_KEY",
    });
    expect((await window.request(contracts.getProviders, undefined)).at(-1)).toEqual({
      ...input,
      id: providerId,
      envVarName: "MY_KEY",
      type: "custom",
      generatesImages: true,
      servesAuto: false,
    });

    // Both are set in the shell, but only the one that a provider names may come back, and masked.
    // `JSON.stringify` drops names without a value, so the exact text shows that no other variable
    // had one.
    Object.assign(loginShell, { MY_KEY: "mine", UNRELATED: "secret" });
    expect(JSON.stringify(await window.request(miscContracts.getEnvVars, undefined))).toBe(
      '{"MY_KEY":"••••••••"}',
    );

    await window.request(contracts.createCustomModel, {
      providerId,
      apiName: "m",
      displayName: "M",
    });
    const lists = await window.request(contracts.getModelsByProviders, undefined);
    expect(lists[providerId]).toMatchObject([{ apiName: "m", type: "custom" }]);

    // Three settings and a chat refer to this model, so that the deletion has something to clear
    // in each of them. The key and the chat of `openai` are there to be spared.
    const selectedModel = { provider: providerId, name: "m" };
    writeSettings({
      providerSettings: keysFor(providerId, "openai"),
      selectedModel,
      routerModel: selectedModel,
      selectedImageModel: selectedModel,
    });
    const { id: appId } = host.addApp();
    const modelSelection = { ...selectedModel, effortLevel: "medium" as const };
    const [chatId, other] = [
      host.addChat(appId, { modelSelection }),
      host.addChat(appId, { modelSelection: { ...modelSelection, provider: "openai" } }),
    ];
    await window.request(contracts.deleteCustomProvider, { providerId });
    // Read from the database again after the deletion; a selection that was set to null gives
    // undefined here.
    const providerOf = (id: number) =>
      db.select().from(chats).where(eq(chats.id, id)).get()?.modelSelection?.provider;
    expect([chatId, other].map(providerOf)).toEqual([undefined, "openai"]);
    // The handler deletes only the provider's row, so the empty table shows that the database
    // removed the model along with it.
    expect(db.select().from(languageModels).all()).toEqual([]);
    const settings = readSettings();
    // The key of the deleted provider is gone with its whole entry, so a new provider under the
    // same ID starts without one.
    expect(Object.keys(settings.providerSettings)).toEqual(["openai"]);
    expect(settings.selectedModel.provider).toBe("auto");
    expect([settings.routerModel, settings.selectedImageModel]).toEqual([undefined, undefined]);
    // The message has the ID as the user gave it, without the prefix.
    await expect(window.request(contracts.editCustomProvider, input)).rejects.toThrow(
      'Provider with ID "mine" not found',
    );
  });

  test("an edit or deletion of a model spares its namesakes", async () => {
    const model = { providerId: "xai", apiName: "grok-4.7", displayName: "Mine" };
    // Models of the catalog have no `id`, so the filter leaves the user's own rows.
    const custom = async (providerId: string) =>
      (await window.request(contracts.getModels, { providerId })).filter(({ id }) => id);
    // Two equal rows under one provider and a third under another: only the id or the provider
    // tells them apart.
    for (const providerId of ["xai", "xai", "openai"])
      await window.request(contracts.createCustomModel, { ...model, providerId });
    // The second of the two, so that an edit that went by name and hit the first would be noticed.
    const id = (await custom("xai"))[1]?.id;

    // With an `id`, the request to create a model edits that row instead.
    await window.request(contracts.createCustomModel, {
      ...model,
      id,
      apiName: "grok-5",
      contextWindow: 9,
    });
    expect(await custom("xai")).toMatchObject([{ apiName: "grok-4.7" }, { id, apiName: "grok-5" }]);
    // The selection still has the old name, but `customModelId` leads to the renamed row: hence
    // the context window of 9 and the name `grok-5`.
    const selection = { provider: "xai", name: "grok-4.7", customModelId: id };
    expect(await findCatalogModel(selection)).toMatchObject({ contextWindow: 9 });
    expect(await resolveModelSelection({ model: selection })).toMatchObject({ name: "grok-5" });

    // Without an id, a deletion goes by provider and name, so one request for each name removes
    // both rows of `xai`.
    for (const modelApiName of ["grok-4.7", "grok-5"])
      await window.request(contracts.deleteModel, { providerId: "xai", modelApiName });
    // With the user's row gone, the same selection falls back on the catalog's model of that name.
    expect(await findCatalogModel(selection)).toMatchObject({ displayName: "Grok 4.7" });
    expect(await custom("openai")).toHaveLength(1);

    // Two namesakes again, this time to delete one by its id: `Short` is the first and goes,
    // `Long` stays.
    for (const displayName of ["Short", "Long"])
      await window.request(contracts.createCustomModel, { ...model, displayName });
    const first = { id: (await custom("xai"))[0]?.id, providerId: "xai", modelApiName: "grok-4.7" };
    await window.request(contracts.deleteModel, first);
    expect(await custom("xai")).toMatchObject([{ displayName: "Long" }]);
  });

  // Each case changes one field of a model that is otherwise valid, so only that field can cause
  // the refusal.
  test.each([
    [{ apiName: "" }, "Model API name is required"],
    [{ providerId: "nobody" }, 'Provider with ID "nobody" not found'],
    [{ providerId: "ollama" }, "Local models cannot be added"],
    [{ id: 999 }, "This model no longer exists"],
  ])("a model with %j is refused", async (fields, message) => {
    const model = { providerId: "xai", apiName: "m", displayName: "M", ...fields };
    await expect(window.request(contracts.createCustomModel, model)).rejects.toThrow(message);
  });
});

test("local servers list their chat models, and say when they are not running", async () => {
  server.script(/api\/tags/, () => Response.json({ models: [{ name: "deepseek-r1:latest" }] }));
  // The `embeddings` entry must be missing from the list below, since such a model cannot chat.
  server.script(/api\/v0\/models/, () =>
    Response.json({
      data: [
        { id: "e", type: "embeddings" },
        { id: "qwen", type: "llm" },
      ],
    }),
  );
  // The display name is made from the tag: `deepseek-r1:latest` loses `:latest`, and the rest is
  // split into words and capitalized.
  expect((await window.request(contracts.listOllamaModels, undefined)).models).toEqual([
    { provider: "ollama", modelName: "deepseek-r1:latest", displayName: "Deepseek R 1" },
  ]);
  expect((await window.request(contracts.listLmStudioModels, undefined)).models).toEqual([
    { provider: "lmstudio", modelName: "qwen", displayName: "qwen" },
  ]);
  // Nothing is expected to listen on this port. The variable has no scheme, and the message shows
  // the address with one.
  vi.stubEnv("OLLAMA_HOST", "127.0.0.1:1");
  await expect(window.request(contracts.listOllamaModels, undefined)).rejects.toMatchObject({
    kind: "precondition",
    message: "Could not connect to Ollama. Make sure it's running at http://127.0.0.1:1",
  });
});

describe("checking a key", () => {
  // The default key has white space at both ends, so a check that passes also shows the trimming.
  const check = (provider: "google" | "openrouter" | "auto", apiKey = " a-long-key\n") =>
    window.request(settingsContracts.validateProviderApiKey, { provider, apiKey });

  test.each(["google", "openrouter", "auto"] as const)(
    "%s is called with the trimmed key",
    async (provider) => {
      vi.stubEnv("MORVINT_GATEWAY_URL", modelsUrl());
      mock.on({}, { content: "Six" });
      expect(await check(provider)).toEqual({ ok: true });
      // Providers send the key in different headers, alone or after a word such as `Bearer`, so a
      // quote or a space may come before it. The quote right after it shows that the line break is
      // gone.
      expect(JSON.stringify(calls()[0]?.headers)).toMatch(/[ "]a-long-key"/);
    },
  );

  // The status alone does not decide: a 400 whose message says that the key is not valid counts as
  // `auth`, just like a 401. For a 500, the server's own message is passed on.
  test.each([
    [401, "No", "auth", "Google rejected this API key."],
    [400, "API key not valid", "auth", "Google rejected this API key."],
    [429, "No", "rate_limited", "Google rate limited the API key check."],
    [500, "Broken", "external", "could not verify this Google API key: Broken"],
  ])('status %i with "%s" is %s, without a retry', async (status, message, kind, text) => {
    mock.on({}, { error: { message }, status });
    await expect(check("google")).rejects.toMatchObject({
      kind,
      message: expect.stringContaining(text),
    });
    // A retry would show as a second request, and 429 and 500 are the statuses that clients
    // commonly repeat.
    expect(calls()).toHaveLength(1);
  });

  test("a blank key is not sent, and a provider that hangs is given up", async () => {
    await expect(check("google", " ")).rejects.toThrow("API Key cannot be empty.");
    expect(calls()).toEqual([]);
    server.script(/POST/, hang);
    // Called directly and not through the window, so that the test can pass a time limit of 50 ms
    // as the second argument.
    await expect(
      validateProviderApiKey({ provider: "openrouter", apiKey: "k" }, 50),
    ).rejects.toThrow("OpenRouter did not respond");
  });
});

describe("help chat", () => {
  const { chunk, end, error } = helpStreamContract.events;
  // The request of a key check that was given up may arrive after its test has ended.
  const questions = () => calls().filter(({ path }) => path.endsWith("/responses"));
  // Each call opens a window of its own, so the events it counts are those sent to this one asker.
  function openHelp(sessionId: string) {
    vi.stubEnv("MORVINT_HELP_CHAT_URL", modelsUrl());
    const asker = host.openWindow();
    return {
      ask: (message: string) => asker.request(helpContracts.start, { sessionId, message }),
      ends: () => asker.received(end.channel).length,
      errors: () => asker.received(error.channel),
      text: () =>
        asker
          .received(chunk.channel)
          .map((event) => chunk.payload.parse(event).delta)
          .join(""),
    };
  }

  test("a follow-up carries the conversation, and never the user's own OpenAI key", async () => {
    // The OpenAI client of the library takes this variable by itself when it is given no key. The
    // first question must therefore go out with no authorization at all.
    vi.stubEnv("OPENAI_API_KEY", "the-users-own");
    mock.on({}, { content: "Open the settings." });
    const help = openHelp("a");
    await help.ask("How?");
    // The answer arrives as events, so the test waits for the end event and not just for the
    // request.
    await expect.poll(help.ends).toBe(1);
    expect(help.text()).toBe("Open the settings.");
    // The key is set between the two questions, so the second passes only if settings are read
    // again for each.
    writeSettings({ providerSettings: keysFor("auto") });
    await help.ask("And then?");
    await expect.poll(help.ends).toBe(2);
    expect(questions().map(({ headers }) => headers.authorization)).toEqual([
      undefined,
      "Bearer key-of-auto",
    ]);
    // The pattern also fixes the order in the body: old question, its answer, new question, then
    // the search tool.
    expect(JSON.stringify(questions()[1]?.body)).toMatch(
      /How\?.*Open the settings.*And then\?.*web_search_preview/,
    );
  });

  test("an answer that a newer question replaces ends only in another session", async () => {
    // The first two requests hang, so their answers are still open when the next question comes;
    // the third gets the mock's reply.
    server.script(/responses/, hang, { times: 2 });
    mock.on({}, { content: "Third" });
    const [other, help] = [openHelp("b"), openHelp("c")];
    await other.ask("First");
    // Waits until the request has reached the server, so that the next question replaces an answer
    // that is really under way.
    await expect.poll(questions).toHaveLength(1);
    await help.ask("Second");
    await expect.poll(questions).toHaveLength(2);
    await help.ask("Third");
    await expect.poll(help.text).toBe("Third");
    await expect.poll(help.ends).toBe(1);
    // Session `b` was replaced by a question from session `c` and gets its end event. Within `c`,
    // the replaced answer to `Second` is silent: the one end event belongs to `Third`, and there
    // is no error.
    expect([other.ends(), help.errors()]).toEqual([1, []]);
  });

  test("a refusal arrives as an error event", async () => {
    // The replies are chosen by the user's message, so the first question fails and the second
    // succeeds in the same session.
    mock.on({ userMessage: "How?" }, { error: { message: "No key" }, status: 401 });
    mock.on({ userMessage: "Where?" }, { content: "Here." });
    const help = openHelp("d");
    await help.ask("How?");
    await expect.poll(help.errors).toEqual([{ sessionId: "d", error: "No key" }]);
    // The conversation goes on as if it had not been asked.
    await help.ask("Where?");
    await expect.poll(help.ends).toBe(1);
    expect(JSON.stringify(questions().at(-1)?.body)).not.toContain("How?");
  });
});

describe("transcription", () => {
  // A view into a larger buffer: `before ` takes 7 bytes, so bytes 7 to 11 are `SOUND`. Code that
  // sent the whole underlying buffer would include the text around it.
  const audioData = new TextEncoder().encode("before SOUND after").subarray(7, 12);
  const request = { audioData, filename: " note.m4a ", requestId: "r:1" };

  test("sends exactly the audio's bytes to the gateway", async () => {
    vi.stubEnv("MORVINT_GATEWAY_URL", modelsUrl());
    writeSettings({ providerSettings: keysFor("auto") });
    mock.on({ endpoint: "transcription" }, { transcription: { text: "Hello" } });
    expect(await window.request(transcriptionContracts.transcribeAudio, request)).toEqual({
      text: "Hello",
    });
    const [sent] = server.requests.filter(({ method }) => method === "POST");
    expect(sent?.headers["x-velkrinstudio-request-id"]).toBe("r:1");
    // The spaces around the filename are gone, `.m4a` has become `audio/mp4`, and the line breaks
    // right before and after `SOUND` show that no other byte of the buffer was sent.
    expect(sent?.body).toContain('filename="note.m4a"\r\nContent-Type: audio/mp4\r\n\r\nSOUND\r\n');
  });

  // Each case spoils one field of a valid request. The second is a single byte over the limit. The
  // last has a line break in the ID, which is sent as a header, where a break would begin another
  // one.
  test.each([
    ["cannot be empty", { audioData: new Uint8Array() }],
    ["cannot exceed", { audioData: new Uint8Array(MAX_TRANSCRIPTION_AUDIO_BYTES + 1) }],
    ["traversal", { filename: "../a.wav" }],
    ["invalid characters", { requestId: "a\r\nHost: b" }],
  ])('refuses with "%s"', async (message, fields) => {
    await expect(
      window.request(transcriptionContracts.transcribeAudio, { ...request, ...fields }),
    ).rejects.toThrow(message);
  });
});
