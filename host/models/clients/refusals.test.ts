/*
 * Runs whole turns against a scripted model server and checks what reaches it: which options are
 * left out after a refusal, how effort is worded for Gemini, how text and pictures are repaired,
 * and which errors are waited out. Most tests set a reply with `mock.on`, put failures before it
 * with `server.script`, run `streamTurn` and then read the recorded requests from `calls()`. The
 * last two tables need no server and feed errors straight to `describeModelError` and
 * `isAboutFullContext`.
 */
import { keysFor, startModelTests, streamTurn, user } from "../test-support/model-calls.ts";
import { APICallError, TypeValidationError } from "@ai-sdk/provider";
import sharp from "sharp";
import { beforeAll, describe, expect, test } from "vitest";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { describeModelError, isAboutFullContext } from "./describe-error.ts";

const { mock, server, host, calls, modelsUrl } = startModelTests();

// Turns reach this provider as `custom::own`, the id given here behind a prefix. It points at the
// scripted server, so its requests are recorded too.
beforeAll(() =>
  host.window.request(languageModelContracts.createCustomProvider, {
    id: "own",
    name: "Own",
    apiBaseUrl: modelsUrl(),
  }),
);

describe("a refused option is left out, and stays out", () => {
  test.each([
    ["the summary of an organisation that is not verified", "openai", "gpt-5.5", '"summary"'],
    ["the effort at a server of the user", "custom::own", "plain", '"reasoning_effort"'],
    ["the effort at LM Studio", "lmstudio", "plain", '"reasoning_effort"'],
  ])("%s", async (_, provider, name, option) => {
    mock.on({}, { content: "Hi" });
    // Refusals are remembered by key, address and model for as long as the module lives, so a key
    // used only here keeps what is learnt from the other tests.
    const providerSettings = { [provider]: { apiKey: { value: "key-of-unverified" } } };
    const ask = () => streamTurn({ provider, name }, { providerSettings });
    expect((await ask()).text).toBe("Hi");
    expect((await ask()).text).toBe("Hi");
    // Two turns make three requests: the first holds the option and is refused, its repeat goes
    // without, and the second turn leaves the option out from the start.
    const sent = calls().map(({ body }) => JSON.stringify(body).includes(option));
    expect(sent).toEqual([true, false, false]);
  });
});

test("an option is sent again when leaving it out did not help", async () => {
  mock.on({}, { content: "Hi" });
  // The words match the pattern for `reasoning_effort`, though the complaint is about another
  // field. So the effort is removed once, in vain.
  const error = { message: "The reasoning_content of message 3 is missing." };
  // Two refusals use up the first turn: one for the request with the effort, one for its repeat.
  // By then no matching field is left to remove, so the error gets through, and since no repeat
  // succeeded nothing is remembered.
  server.script(/completions$/, () => Response.json({ error }, { status: 400 }), { times: 2 });
  // The model is part of the key under which refusals are kept, so a name of its own keeps this
  // test apart from `plain` above.
  const ask = () => streamTurn({ provider: "custom::own", name: "thinker" }, {});
  await expect(ask()).rejects.toThrow(error.message);
  await ask();
  expect(calls().map(({ body }) => body.reasoning_effort)).toEqual(["low", undefined, "low"]);
});

// Names that start with `gemini-2` take a number of tokens, where high is -1; the others take a
// level. The second row shows an effort replaced by the nearest one that the model knows: minimal
// goes out as low.
test.each([
  ["gemini-2.5-pro", "high", { thinkingBudget: -1 }],
  ["gemini-3.1-pro-preview", "minimal", { thinkingLevel: "low" }],
  ["gemini-flash-latest", "medium", { thinkingLevel: "medium" }],
  ["gemini-9", "low", { thinkingLevel: "low" }],
])("%s thinks with %s effort", async (name, effortLevel, amount) => {
  mock.on({}, { content: "Hi" });
  await streamTurn(
    { provider: "google", name },
    { providerSettings: keysFor("google") },
    { effortLevel },
  );
  const generationConfig = { thinkingConfig: { includeThoughts: true, ...amount } };
  expect(calls()).toMatchObject([{ body: { generationConfig } }]);
});

test("Gemini gets its own thoughts back through OpenRouter", async () => {
  const toolCalls = [{ name: "read_file", arguments: '{"path":"a.txt"}' }];
  // The reply calls a tool yet gives "stop" as its reason to finish. The turn has to run the tool
  // all the same, because "Hi" only comes once a request holds a tool result.
  mock.on({ hasToolResult: false }, { toolCalls, reasoning: "Let me see.", finishReason: "stop" });
  mock.on({ hasToolResult: true }, { content: "Hi" });
  const model = { provider: "openrouter", name: "google/gemini-3.5-flash" };
  const turn = await streamTurn(model, { providerSettings: keysFor("openrouter") });
  expect(turn).toMatchObject({ text: "Hi", reasoning: "Let me see." });
});

test("no request holds half a character, which providers refuse", async () => {
  mock.on({}, { content: "Hi" });
  // Three cases in one text: half of a surrogate pair, a whole pair, and a backslash followed by
  // the letters ud83d, which `String.raw` keeps as typed. Only the first may change. In JSON a
  // lone half is written almost like the typed one, so a careless replacement there would damage
  // both.
  const text = (cut: string) => String.raw`Cut: ${cut}, whole: 😀, code: \ud83d`;
  const messages = [user(text("😀".slice(0, 1)))];
  await streamTurn({ provider: "custom::own", name: "plain" }, {}, { messages });
  // The lone half has become U+FFFD, and the rest of the text is as it was.
  expect(JSON.stringify(calls())).toContain(JSON.stringify(text("\ufffd")));
});

test("the free models are waited for once all of them are busy", async () => {
  mock.on({}, { content: "Hi" });
  // A wait of one millisecond keeps the test quick.
  const busy = () => new Response("{}", { status: 429, headers: { "retry-after-ms": "1" } });
  server.script(/completions$/, busy, { times: 4 });
  const providerSettings = keysFor("openrouter");
  const turn = await streamTurn({ provider: "auto", name: "free" }, { providerSettings });
  // Four busy answers and the one that succeeds make five requests.
  expect([turn.text, calls().length]).toEqual(["Hi", 5]);
});

// Both come with status 429, which otherwise means to try again soon. A daily quota does not
// return within a turn, and 41000 tokens never fit into a limit of 30000 a minute.
test.each([
  "You exceeded your current quota. Quota metric: requests_per_day",
  "Request too large for gpt-5.6 on tokens per min (TPM): Limit 30000, Requested 41000.",
])("nobody waits in vain: %s", async (message) => {
  server.script(/responses$/, () => Response.json({ error: { message } }, { status: 429 }));
  mock.on({}, { content: "Hi" });
  const model = { provider: "openai", name: "gpt-5.6" };
  const turn = streamTurn(model, { providerSettings: keysFor("openai") });
  await expect(turn).rejects.toThrow(message);
});

test("MiniMax refuses a key with status 200", async () => {
  const providerSettings = { minimax: { apiKey: { value: "a-wrong-key" } } };
  const turn = streamTurn({ provider: "minimax", name: "MiniMax-M2.7" }, { providerSettings });
  // The status has to be 401 and not the 200 that was received, so that code which goes by the
  // status, such as `isRetryableModelError`, sees a refused key.
  await expect(turn).rejects.toMatchObject({ message: "login fail", statusCode: 401 });
});

// Each row breaks one limit. Noise hardly compresses, so 2500 by 2500 pixels exceed the bytes, and
// the area limit scales them by 0.8 to 2000 by 2000. The flat picture has few bytes but a side of
// 8400, so it is scaled by 8000/8400 to 380 by 7980.
test.each([
  ["has too many bytes", 2500, 2500, 1],
  ["is too long", 400, 8400, 0],
])("a picture that %s is made smaller", async (_, width, height, noise) => {
  mock.on({}, { content: "A picture" });
  // A sigma of 0 gives a single flat colour, which PNG packs into very little.
  const noisy = { type: "gaussian", mean: 128, sigma: 60 * noise } as const;
  const data = await sharp({
    create: { width, height, channels: 3, background: "red", noise: noisy },
  })
    .png()
    .toBuffer();
  const model = { provider: "anthropic", name: "claude-opus-4-8" };
  const picture = { type: "file", mediaType: "image/png", data } as const;
  const messages = [user([{ type: "text", text: "Look" }, picture])];
  await streamTurn(model, { providerSettings: keysFor("anthropic") }, { messages });
  // Takes the first base64 data out of the request. Without a match `sent` is empty, and sharp
  // then fails on the empty buffer.
  const [, sent = ""] = /"data":"([^"]+)"/.exec(JSON.stringify(calls()[0]?.body)) ?? [];
  const size = await sharp(Buffer.from(sent, "base64")).metadata();
  expect(size.width / size.height).toBeCloseTo(width / height, 1);
  expect(Math.max(size.width, size.height)).toBeLessThanOrEqual(8000);
});

test.each(["jpeg", "tiff"] as const)(
  "a %s is sent as a JPEG, whatever its name tells",
  async (format) => {
    mock.on({}, { content: "A picture" });
    const image = sharp({ create: { width: 8, height: 8, channels: 3, background: "red" } });
    const data = await image.toFormat(format).toBuffer();
    const model = { provider: "anthropic", name: "claude-opus-4-8" };
    const messages = [user([{ type: "file", mediaType: "image/png", data }])];
    await streamTurn(model, { providerSettings: keysFor("anthropic") }, { messages });
    // The base64 of a JPEG begins with `/9j/`, from its first bytes FF D8 FF. This checks the data
    // itself beside the media type declared for it.
    expect(JSON.stringify(calls()[0]?.body)).toMatch(/"media_type":"image\/jpeg","data":"\/9j\//);
  },
);

test("a photo stands upright, and does not tell where it was taken", async () => {
  mock.on({}, { content: "A picture" });
  // Orientation 6 asks the viewer for a quarter turn, so 8 by 4 stored pixels are seen as 4 by 8.
  // As the tag is dropped with the rest of the EXIF data, the pixels themselves have to be turned.
  const data = await sharp({ create: { width: 8, height: 4, channels: 3, background: "red" } })
    .withExif({ IFD0: { Artist: "Ann" }, IFD3: { GPSLatitude: "55/1 6/1 3/2" } })
    .withMetadata({ orientation: 6 })
    .jpeg()
    .toBuffer();
  const model = { provider: "anthropic", name: "claude-opus-4-8" };
  const messages = [user([{ type: "file", mediaType: "image/jpeg", data }])];
  await streamTurn(model, { providerSettings: keysFor("anthropic") }, { messages });
  const [, sent = ""] = /"data":"([^"]+)"/.exec(JSON.stringify(calls()[0]?.body)) ?? [];
  const { exif, width, height } = await sharp(Buffer.from(sent, "base64")).metadata();
  expect([exif, width, height]).toEqual([undefined, 4, 8]);
});

/**
 * The status is the same for all rows, so it shows in a sentence only where both the body and the
 * message are empty.
 */
const apiError = (responseBody: string, message = "Bad Request") =>
  new APICallError({ message, url: "", requestBodyValues: {}, statusCode: 502, responseBody });

// The most specific text wins: a message in the body, even one nested as JSON in `metadata.raw`,
// comes before the error's own message. A page of HTML is no message, so "Bad Gateway" stays.
// Errors without a response count as well: an event from a stream, a wrapper with `lastError`, and
// a lost connection, whose cause is put in brackets.
test.each([
  [apiError('{"error":{"message":"No credit is left.","code":402}}'), "No credit is left."],
  [apiError('{"error":"model \'x\' not found"}'), "model 'x' not found"],
  [apiError('{"detail":[{"loc":["body"],"msg":"Extra inputs"}]}'), "Extra inputs"],
  [
    apiError(
      JSON.stringify({
        error: {
          message: "Provider returned error",
          metadata: { raw: '{"error":{"message":"Busy"}}' },
        },
      }),
    ),
    "Busy",
  ],
  [apiError("<html>Sign in</html>", "Bad Gateway"), "Bad Gateway"],
  [apiError("", ""), "The provider answered with status 502."],
  [{ type: "error", error: { type: "overloaded_error", message: "Overloaded" } }, "Overloaded"],
  [{ lastError: apiError("Out of memory") }, "Out of memory"],
  [
    new TypeValidationError({ value: { choices: [{ delta: 5 }] }, cause: "Wrong" }),
    "The provider's answer could not be read.",
  ],
  [
    new TypeError("terminated", { cause: new Error("other side closed") }),
    "The connection to the provider was lost (other side closed).",
  ],
])("an error reads as a sentence (%#)", (error, sentence) => {
  expect(describeModelError(error)).toBe(sentence);
});

// Servers word this in many ways. The last row also speaks of too many tokens, but of those asked
// for as output, which a shorter chat would not cure.
test.each([
  ["This model's maximum context length is 8192 tokens.", true],
  ["Your input exceeds the context window of this model.", true],
  ["prompt is too long: 210000 tokens > 200000 maximum", true],
  ["The input token count (9) exceeds the maximum number of tokens allowed (8).", true],
  ["the request exceeds the available context size", true],
  ["Please reduce the length of the messages or completion.", true],
  ["max_tokens is too large: 99999.", false],
])("%j is about a full context: %j", (message, isFull) => {
  const error = { url: "", requestBodyValues: {}, statusCode: 400, message };
  expect(isAboutFullContext(new APICallError(error))).toBe(isFull);
  // In the middle of a stream.
  expect(isAboutFullContext({ message })).toBe(isFull);
});
