/*
 * Tests how local models get their context windows and how chats with Ollama and LM Studio behave,
 * failures included. Most tests script a reply of the fake server, run a turn with streamTurn and
 * then look at its text, its error or the recorded requests. The first few call the window and
 * token estimates directly.
 */
import { startModelTests, streamTurn, user } from "../test-support/model-calls.ts";
import type { ModelMessage } from "ai";
import { expect, test, vi } from "vitest";
import { modelIsGone, remedyFor } from "#bridge/shared/models/turn-errors.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { chooseAutoCandidate } from "../auto-candidates.ts";
import { getModelContextWindow } from "../limits.ts";
import { estimateCall, fitWindow } from "./window.ts";

const { mock, server, calls, modelsUrl } = startModelTests();

/**
 * Filters the recorded requests anew at each call, leaving out those that ask for model lists or
 * details.
 */
const chats = () => calls().filter(({ path }) => /chat/.test(path));

// In turn: 32,768 is the default, a smaller maximum lowers it, and a larger loaded window is kept.
// A need of 33,000 just exceeds the default and doubles it to 65,536, while a need of 500,000
// stops at the model's maximum.
test.each([
  [{}, 32_768],
  [{ largest: 8192 }, 8192],
  [{ loaded: 65_536, needed: 12_000 }, 65_536],
  [{ needed: 33_000, largest: 131_072 }, 65_536],
  [{ needed: 500_000, largest: 131_072 }, 131_072],
])("a model with %j gets a window of %i tokens", (model, window) => {
  expect(fitWindow(model)).toBe(window);
});

// The bounds apply to 10,000 repetitions. "word word;" makes 100,000 characters, for which a
// quarter token per character would give 25,000, below the lower bound. Amounts have the same
// length but need about one token per character, so length alone can't give the estimate.
test.each([
  ["words", "word word;", 30_000, 40_000],
  ["amounts", "85,000.00;", 100_000, 110_000],
  ["short fields", '{"a":"b"},', 40_000, 60_000],
  ["names with marks", "Aukštėnai,", 60_000, 80_000],
  ["words with marks that models know", "größere Gebühren,", 60_000, 80_000],
])("a text of %s takes as many tokens as models count", (_, text, least, most) => {
  const tokens = estimateCall({ prompt: [text.repeat(10_000)] });
  expect(tokens).toBeGreaterThan(least);
  expect(tokens).toBeLessThan(most);
});

test("a picture takes as many tokens whatever its size, and a tool's data those of their text", () => {
  // The empty part measures what the wrapping costs, so that the difference below is the cost of
  // the picture alone.
  const [none = 0, small = 0, large = 0, data = 0] = [
    {},
    { type: "file", mediaType: "image/png", data: "word" },
    { type: "file", mediaType: "image/png", data: "word".repeat(100_000) },
    { type: "tool-call", input: { data: "word".repeat(10_000) } },
  ].map((part) => estimateCall({ prompt: [part] }));
  expect(small - none).toBeGreaterThan(1000);
  // The data of the large picture is 100,000 times as long. Counted as text, it would fill a
  // window by itself.
  expect(large).toBe(small);
  expect(data).toBeGreaterThan(10_000);
});

test("Ollama's window grows with a long prompt, and stays as large", async () => {
  mock.on({}, { content: "Hi" });
  const model = { provider: "ollama", name: "qwen3" };
  expect(await getModelContextWindow(model)).toBe(32_768);
  // The order matters, as the window carries over from call to call: the second prompt of 125,000
  // characters raises it to 65,536, and the short third one must not lower it again. A smaller
  // value there would show up in the list below.
  for (const text of ["word ", "word ".repeat(25_000), "word "])
    await streamTurn(model, {}, { messages: [user(text)] });
  // It has twice as many tokens as an English text of this length.
  await streamTurn(model, {}, { messages: [user("σκάφος ".repeat(18_000))] });
  expect(chats().map(({ body }) => body.options)).toMatchObject(
    [32_768, 65_536, 65_536, 131_072].map((num_ctx) => ({ num_ctx })),
  );
  // The window reported afterwards is the grown one, not the default from the start of the test.
  expect(await getModelContextWindow(model)).toBe(131_072);
});

test("the window of a Modelfile is kept", async () => {
  const model = { parameters: "temperature 1\nnum_ctx 50000", model_info: {} };
  // The window is one line in the text of the parameters. 50,000 is neither the default nor a
  // doubling of it, so the result can only come from there.
  server.script(/show$/, () => Response.json(model));
  expect(await getModelContextWindow({ provider: "ollama", name: "scripted-by-user" })).toBe(
    50_000,
  );
});

test("LM Studio loads a model anew whose window is too short", async () => {
  mock.on({}, { content: "Hi" });
  const ask = () => streamTurn({ provider: "lmstudio", name: "gemma3" }, {});
  await ask();
  await ask();
  // Two turns must leave a single load request: after the first, the loaded window is long enough
  // and loadForCall returns early.
  const loads = calls().filter(({ path }) => path.endsWith("/load"));
  expect(loads).toMatchObject([{ body: { model: "gemma3", context_length: 32_768 } }]);

  // Without a model list, loadForCall finds no model and returns without loading. The turn must
  // still go through, so it is enough that this call does not reject.
  server.script(/models$/, () => new Response("Not found", { status: 404 }));
  await ask();
});

test("what LM Studio cannot load is said, with what to do", async () => {
  const error = { message: "Insufficient system resources." };
  // The status has to be other than 404, which loadForCall takes for an older server and lets
  // pass.
  server.script(/load$/, () => Response.json({ error }, { status: 500 }));
  // The pattern covers the size that was tried, the server's own reason and the smallest length
  // that would do.
  await expect(streamTurn({ provider: "lmstudio", name: "mistral" }, {})).rejects.toThrow(
    /^LM Studio could not load mistral with .* 32768 tokens: Insufficient .* Load it there with at least \d+/,
  );
});

test("a local model that cannot use tools is said to need Build mode", async () => {
  // remedyFor sees nothing but the message, so a change to the wording of an error can cost the
  // user the offered remedy.
  await expect(streamTurn({ provider: "ollama", name: "gemma3" }, {})).rejects.toSatisfy(
    (error: Error) => remedyFor(error.message) === "build-mode",
  );
});

test("after a prompt to Ollama while it is not running, the chat offers to try again", async () => {
  // Points to a local port on which no server is expected, so the connection itself fails and no
  // reply is scripted.
  vi.stubEnv("OLLAMA_HOST", "127.0.0.1:1");
  await expect(streamTurn({ provider: "ollama", name: "gemma3" }, {})).rejects.toSatisfy(
    (error: Error) => remedyFor(error.message) === "retry",
  );
});

test.each(["ollama", "lmstudio"])(
  "a chat with %s goes on after turns without an answer",
  async (provider) => {
    mock.on({}, { content: "Hi" });
    const call = { type: "tool-call", toolCallId: "1", toolName: "read_file", input: {} } as const;
    const result = {
      type: "tool-result",
      toolCallId: "1",
      toolName: "read_file",
      output: { type: "text", value: "tides" },
    } as const;
    // Two questions in a row, then a tool result that no assistant text follows: the history that
    // failed or cancelled turns can leave behind. The third question must be answered all the
    // same.
    const messages = [
      user("First"),
      user("Second"),
      { role: "assistant", content: [call] },
      { role: "tool", content: [result] },
      user("Third"),
    ] satisfies ModelMessage[];
    expect((await streamTurn({ provider, name: "mistral" }, {}, { messages })).text).toBe("Hi");
  },
);

test("without any key, the automatic choice is a local model that every mode can use", async () => {
  // The model without tool support stands first, so simply taking the first name would fail the
  // test.
  const models = [{ name: "gemma3:latest" }, { name: "mistral:latest" }];
  server.script(/api\/tags$/, () => Response.json({ models }));
  const auto = { provider: "auto", name: "auto", effortLevel: "low" };
  expect(await chooseAutoCandidate(auto, readSettings())).toMatchObject({ name: "mistral:latest" });
});

test("a server that only speaks OpenAI's protocol may stand at Ollama's address", async () => {
  mock.on({}, { content: "Hi" });
  // Ollama's address now leads to the mock that otherwise plays the other providers, and the turn
  // must still get its answer.
  vi.stubEnv("OLLAMA_HOST", modelsUrl());
  expect((await streamTurn({ provider: "ollama", name: "any" }, {})).text).toBe("Hi");
});

test("what breaks off at Ollama is no success", async () => {
  // The reply starts well and has a success status, so the failure shows only in its second line.
  // The half answer must not be taken for a whole one.
  const piece = JSON.stringify({ message: { content: "Half" } });
  const respond = () => new Response(`${piece}\n{"error":"out of memory"}\n`);
  server.script(/api\/chat$/, respond);
  await expect(streamTurn({ provider: "ollama", name: "qwen3" }, {})).rejects.toThrow(
    "out of memory",
  );
  await expect(streamTurn({ provider: "ollama", name: "missing" }, {})).rejects.toThrow(
    modelIsGone("missing"),
  );
});
