/*
 * Runs the two media tools through the real executor, with a local server in place of the model
 * provider. `prepare` makes a new app and turn for each test and returns a `run` that gives back
 * text for success and failure alike. Covered are separate file names for calls made together, the
 * number of calls before consent is asked, and the end of a request when its turn is aborted.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { startTestTurn, type TestTurnOptions } from "../test-support/test-turn.ts";
import { createExecutor } from "../tool-set/executor.ts";
import type { AgentTool } from "../tool-set/tool.ts";
import { generateImageTool, generateVideoTool } from "./media.ts";

const models = new ModelService();
const server = serveForTests(models);
const host = startTestHost();

function prepare(tool: AgentTool, options: TestTurnOptions = {}) {
  const app = host.addApp();
  // No stored consents, so a tool that has to ask really reaches `requestToolConsent`.
  const execute = createExecutor(
    tool,
    { ...startTestTurn(host, app, options), readConsents: () => ({}) },
    8000,
  );
  // A rejection becomes a string as a result does, so the tests compare text in both cases.
  const run = (prompt: string, abortSignal?: AbortSignal) =>
    execute({ prompt }, { abortSignal }).then(String, String);
  return { app, run };
}

test("each video gets a file of its own", async () => {
  const { app, run } = prepare(generateVideoTool);
  writeSettings({
    selectedVideoModel: { provider: "google", name: "veo" },
    providerSettings: { google: { apiKey: { value: "key" } } },
  });
  models.mock.onVideo("a ", { video: { id: "1", status: "completed", url: `${server.url}/clip` } });
  server.script(/clip/, () => new Response("hi"), { times: 2 });
  // Started together, so that both ask for a file name at nearly the same time.
  const results = await Promise.all([run('a "cat"'), run("a dog")]);
  expect(results[0]).toMatch(
    /<velkrin-studio-video-generation prompt="a &quot;cat&quot;" path=".morvint\/media\/video_\d+\.mp4">/,
  );
  const paths = results.map((text) => /Saved to: (.*)/.exec(text)?.[1] ?? "");
  expect(new Set(paths).size).toBe(2);
  expect(readFileSync(join(app.folder, paths[0]!), "utf8")).toBe("hi");
});

test("after three videos an answer needs the user's consent", async () => {
  const requestToolConsent = vi.fn(async () => false);
  const { run } = prepare(generateVideoTool, { requestToolConsent });
  const results = await Promise.all(["a", "b", "c", "d", "e"].map((prompt) => run(prompt)));
  // Three videos are free, so of five calls the fourth and fifth ask, and both are refused.
  expect(results.filter((text) => text.includes("was declined"))).toHaveLength(2);
  expect(requestToolConsent).toHaveBeenCalledTimes(2);
});

test("an image needs a model, and its request ends with the turn", async () => {
  const { run } = prepare(generateImageTool);
  expect(await run("x")).toBe(
    "Failed to generate image: No image model selected. Choose one in Settings → Media Generation.",
  );
  writeSettings({ selectedImageModel: { provider: "lmstudio", name: "painter" } });
  const turn = new AbortController();
  const closed = Promise.withResolvers();
  // This request is never answered: only the abort can end the run.
  server.script(/images/, ({ signal }) => {
    signal.addEventListener("abort", closed.resolve);
    turn.abort();
    return new Promise(() => {});
  });
  expect(await run("x", turn.signal)).not.toContain("Saved to");
  // Waits until the server sees its request closed, not only until the tool stops waiting.
  await closed.promise;
});
