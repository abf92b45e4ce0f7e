/*
 * Runs the image and video functions with the real client libraries against a local server that
 * plays the providers. Answers come from two sources: fixtures of the mock for ordinary results,
 * and scripts matched by path for failures and unusual shapes. The tests then look at the result
 * and at the recorded requests, whose number and order show whether a second attempt was made.
 * Both sources are emptied before each test, because requests are picked by position.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { generateImageWithModel } from "./image-model.ts";
import { generateVideoWithModel } from "./video-model.ts";

const models = new ModelService();
const server = serveForTests(models);
const { window } = startTestHost();

const key = "secret-key-123";
/**
 * The line break at the end is on purpose: the tests expect the key without it in the headers, as
 * a pasted key often brings one along.
 */
const setting = { apiKey: { value: `${key}\n` } };
/**
 * LM Studio is missing here, as it has to work without a key.
 */
const settings = {
  providerSettings: { openai: setting, google: setting, openrouter: setting, minimax: setting },
};
const base64 = btoa("a picture");
/**
 * Gives a handler, not an answer, so a new Response is made for each request; a body can be read
 * only once. The fields suit the clients of OpenAI and Google alike.
 */
const refuse = (status: number, message: string) => () =>
  Response.json({ error: { code: status, message, status: "REFUSED" } }, { status });

/** Without the lookups of the model catalog, which may come at any time. */
const posts = () => server.requests.filter(({ method }) => method === "POST");

beforeEach(() => {
  server.reset();
  models.mock.clearFixtures();
});

describe("an image", () => {
  const draw = (provider: string, name = "painter") =>
    generateImageWithModel({ provider, name }, settings, "a fox");

  // A provider with its own library, one that goes through the compatible client, and a local one
  // that must send no authorization at all.
  test.each([
    ["openai", `Bearer ${key}`],
    ["minimax", `Bearer ${key}`],
    ["lmstudio", undefined],
  ])("comes from the images endpoint of %s", async (provider, authorization) => {
    models.mock.onImage("a fox", { image: { b64Json: base64 } });
    expect(await draw(provider)).toEqual({ base64 });
    const [request] = posts();
    expect(request?.headers.authorization).toBe(authorization);
    expect(JSON.parse(request?.body ?? "")).toMatchObject({ model: "painter", prompt: "a fox" });
  });

  // The error comes while the client is being made, before anything is drawn, so the user reads
  // what to do.
  test("needs the key of its provider", async () => {
    const selection = { provider: "openai", name: "painter" };
    await expect(
      generateImageWithModel(selection, { providerSettings: {} }, "a fox"),
    ).rejects.toThrow("Add an API key for OpenAI in Settings");
  });

  test("comes from the chat when the images endpoint fails", async () => {
    const parts = [{ text: "Here" }, { inlineData: { mimeType: "image/png", data: base64 } }];
    // The pattern covers both ways in which the Google client may ask for an image. A 400 with
    // these words is no refusal of the prompt, so the chat gets its turn and takes the second
    // script.
    server.script(/:generateContent|:predict/, refuse(400, "Not this way"));
    server.script(/:generateContent/, () =>
      Response.json({ candidates: [{ content: { role: "model", parts }, finishReason: "STOP" }] }),
    );
    expect(await draw("google", "gemini-2.5-flash-image")).toEqual({ base64 });
    // Exactly two: the failed attempt was not repeated, and the chat was asked once.
    expect(posts()).toHaveLength(2);
    expect(posts()[1]?.body).toContain('"responseModalities":["TEXT","IMAGE"]');
  });

  // The script matches only a path that ends in "v1/images", so a client that asked elsewhere
  // would not get this answer.
  test("comes from OpenRouter's own images endpoint", async () => {
    server.script(/v1\/images$/, () => Response.json({ data: [{ b64_json: base64 }] }));
    expect(await draw("openrouter")).toEqual({ base64 });
    expect(posts()[0]?.headers.authorization).toBe(`Bearer ${key}`);
  });

  // These three share the chat client made for OpenRouter. Their picture arrives in a field of the
  // message that OpenAI's protocol does not have.
  test.each(["openrouter", "minimax", "lmstudio"])(
    "comes from the chat of %s",
    async (provider) => {
      const image = { type: "image_url", image_url: { url: `data:image/png;base64,${base64}` } };
      const message = { role: "assistant", content: "", images: [image] };
      server.script(/images/, refuse(404, "No such endpoint"));
      server.script(/chat/, () => Response.json({ choices: [{ message, finish_reason: "stop" }] }));
      expect(await draw(provider)).toEqual({ base64 });
      // The second request is the chat; without this field in its body a model may answer in text
      // alone.
      expect(posts()[1]?.body).toContain('"modalities":["image","text"]');
    },
  );

  test("is fetched from the address that a chat names, but not from the user's own network", async () => {
    const picture = "https://pictures.example.com/fox.png";
    const realFetch = globalThis.fetch;
    // Only the address of the picture is answered here. Everything else goes to the real fetch,
    // since the test server itself is reached through it.
    vi.spyOn(globalThis, "fetch").mockImplementation((input, init) =>
      input === picture ? Promise.resolve(new Response("a picture")) : realFetch(input, init),
    );
    // Called once for each drawing, because each drawing uses up one refusal and one answer of the
    // chat.
    const answer = (url: string) => {
      const message = {
        role: "assistant",
        content: "",
        images: [{ type: "image_url", image_url: { url } }],
      };
      server.script(/images/, refuse(404, "No such endpoint"));
      server.script(/chat/, () => Response.json({ choices: [{ message, finish_reason: "stop" }] }));
    };
    answer(picture);
    // The expected base64 is made from the downloaded bytes, "a picture", and not from the address
    // in the answer.
    expect(await draw("minimax")).toEqual({ base64 });
    // An address on the user's own machine. The refusal to load it is reported like any other
    // failure, with the name of the model.
    answer("http://127.0.0.1:9/fox.png");
    await expect(draw("minimax")).rejects.toThrow("Image generation failed for minimax/painter");
  });

  // The chat succeeds here but its list of files is empty, which leads to the last error of the
  // function.
  test("is missing when the chat only talks", async () => {
    server.script(/images/, refuse(404, "No such endpoint"));
    models.mock.onMessage("a fox", { content: "I can't draw." });
    await expect(draw("openai")).rejects.toThrow("openai/painter did not return an image");
  });

  test("that fails twice names both reasons, and not the key", async () => {
    // The server repeats the key in its message. The expected text has "[redacted]" in that place,
    // even though this reason is only quoted in brackets after the other.
    server.script(/images/, refuse(400, `No model for ${key}`));
    // The words differ from those of the first failure; with the same words the part in brackets
    // would be left out.
    server.script(/chat/, refuse(404, "This is no chat model"));
    await expect(draw("openai")).rejects.toMatchObject({
      kind: "external",
      message:
        "Image generation failed for openai/painter: This is no chat model (images endpoint: No model for [redacted])",
    });
  });

  // The two ways to be a refusal: a 400 counts only through words such as "rejected" or "safety",
  // a 403 through its status alone.
  test.each([
    [400, "Your request was rejected by our safety system"],
    [403, "Your organization must be verified"],
  ])("that is refused with %i is not asked of the chat", async (status, reason) => {
    server.script(/images/, refuse(status, reason));
    await expect(draw("openai")).rejects.toThrow(
      `Image generation failed for openai/painter: ${reason}`,
    );
    // Looks at all requests and not only the posts: a single one, to the images endpoint, proves
    // that the chat was left alone.
    expect(server.requests.map(({ path }) => path)).toEqual([expect.stringContaining("images")]);
  });

  // The provider is selected as "custom::studio", but the message has to say "studio", the id that
  // the user typed.
  test("that fails names a custom provider as the user did", async () => {
    const address = { id: "studio", name: "Studio", apiBaseUrl: `${server.url}/v1` };
    await window.request(languageModelContracts.createCustomProvider, address);
    // A 403 ends the attempt at once, so no script for the chat is needed.
    server.script(/images/, refuse(403, "Not you"));
    await expect(draw("custom::studio")).rejects.toThrow("failed for studio/painter: Not you");
  });

  // The first provider is known but has no factory, the second is not known at all. Both errors
  // arise before the try block and so keep their own kind instead of becoming "external".
  test.each([
    ["anthropic", "validation", /^Provider "Anthropic" does not support image generation/],
    ["nobody", "not_found", /^Configuration not found for provider: nobody/],
  ])("is not asked of %s", async (provider, kind, message) => {
    await expect(draw(provider)).rejects.toMatchObject({
      kind,
      message: expect.stringMatching(message),
    });
  });
});

describe("a video", () => {
  // The capital letter in the default name also checks that the test for Veo models ignores case.
  const film = (name = "Veo-3", provider = "google") =>
    generateVideoWithModel({ provider, name }, settings, "a fox");
  // The clip lies on the test server, which also stands in for Google's address. So its download
  // takes the path that sends the key in a header.
  const finishAtOnce = () => {
    const url = `${server.url}/files/clip`;
    models.mock.onVideo("a fox", { video: { id: "1", status: "completed", url } });
  };

  test("is started, polled and downloaded with the key", async () => {
    finishAtOnce();
    server.script(/clip/, () => new Response("a film"));
    expect(await film()).toEqual({ base64: btoa("a film"), mediaType: "video/mp4" });
    expect(server.requests.at(-1)).toMatchObject({
      path: "/files/clip",
      headers: { "x-goog-api-key": key },
    });
  });

  // The body of the failed download repeats the address that was asked for. The pattern ends right
  // after the status, so neither that body nor a key may follow it.
  test("whose download fails does not show the key", async () => {
    finishAtOnce();
    server.script(/clip/, (request) => new Response(request.url, { status: 500 }));
    await expect(film()).rejects.toThrow(/: Failed to download the video \(HTTP 500\)\.$/);
  });

  // The second row matches both patterns: "quota" sets the kind to rate_limited, while "not found"
  // is looked at first for the hint and so gives the advice about the model.
  test.each([
    [429, "Quota exceeded", "rate_limited", "check your Veo quota"],
    [404, "Model not found in this quota", "rate_limited", "It should be a Google Veo model"],
    [500, "Broken", "external", "google/Veo-3: Broken"],
  ])("that fails with %i is not tried again", async (status, reason, kind, text) => {
    // Ready to refuse three times, so that a repeated call would be counted and not fall through
    // to another answer. The library by default repeats calls that fail with 429 or 500.
    server.script(/predictLongRunning/, refuse(status, reason), { times: 3 });
    await expect(film()).rejects.toMatchObject({ kind, message: expect.stringContaining(text) });
    expect(posts()).toHaveLength(1);
  });

  // The first has the right provider and a wrong name, the second the reverse. The provider is
  // checked before the name.
  test.each([
    ["imagen-3", "google", '"imagen-3" is not a video generation model'],
    ["veo-3", "openai", 'Provider "OpenAI" does not support video generation'],
  ])("is not asked of %s at %s", async (name, provider, message) => {
    await expect(film(name, provider)).rejects.toThrow(message);
  });
});
