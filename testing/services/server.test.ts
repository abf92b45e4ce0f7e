import { createOpenAI } from "@ai-sdk/openai";
import { streamText } from "ai";
import { expect, test } from "vitest";
import { serveForTests } from "./for-tests.ts";
import { ModelService } from "./models.ts";

const models = new ModelService();
const server = serveForTests(models);

async function ask(prompt: string): Promise<string> {
  const model = createOpenAI({ apiKey: "key" })("gpt-5");
  let text = "";
  for await (const part of streamText({ model, prompt, maxRetries: 0, onError() {} }).stream) {
    if (part.type === "error") throw part.error;
    if (part.type === "text-delta") text += part.text;
  }
  return text;
}

test("a script replaces one response, and requests are recorded as they were sent", async () => {
  models.mock.on({ userMessage: "greet" }, { content: "Good morning to you" });
  server.script(/^POST \/models/, () => new Response("Slow down", { status: 429 }));
  await expect(ask("greet")).rejects.toMatchObject({ statusCode: 429 });
  expect(await ask("greet")).toBe("Good morning to you");
  expect(JSON.parse(server.requests[1]?.body ?? "")).toMatchObject({ model: "gpt-5" });
});

test("a stream that the model server cuts arrives cut", async () => {
  const cut = { truncateAfterChunks: 6, latency: 5 };
  models.mock.on({ userMessage: "cut" }, { content: "word ".repeat(100) }, cut);
  await expect(ask("cut")).rejects.toThrow();
});
