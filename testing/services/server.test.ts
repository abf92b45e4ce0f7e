/*
 * These tests drive the local servers with the clients that real programs use, the AI SDK and
 * Supabase's own platform client, so that a wrong wire format shows up as a failed call. One
 * server carries the model service and the Supabase service for all three tests. Each test first
 * sets up an answer or a project and then checks what the client makes of the response.
 */
import { createOpenAI } from "@ai-sdk/openai";
import { createSupabaseApiPlatform } from "@supabase/mcp-server-supabase/platform/api";
import { streamText } from "ai";
import { expect, test } from "vitest";
import { serveForTests } from "./for-tests.ts";
import { ModelService } from "./models.ts";
import { SupabaseService } from "./supabase.ts";

const models = new ModelService();
const supabase = new SupabaseService();
const server = serveForTests(models, supabase);

async function ask(prompt: string): Promise<string> {
  const model = createOpenAI({ apiKey: "key" })("gpt-5");
  let text = "";
  // Without retries the scripted 429 reaches the caller; a retry would use up that failure and get
  // the normal answer.
  for await (const part of streamText({ model, prompt, maxRetries: 0, onError() {} }).stream) {
    // A failure comes as a part of the stream, so it has to be thrown here for the tests'
    // `rejects` to see it.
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
  // The scripted request is recorded too, so index 1 is the second one.
  expect(JSON.parse(server.requests[1]?.body ?? "")).toMatchObject({ model: "gpt-5" });
});

test("a stream that the model server cuts arrives cut", async () => {
  const cut = { truncateAfterChunks: 6, latency: 5 };
  models.mock.on({ userMessage: "cut" }, { content: "word ".repeat(100) }, cut);
  await expect(ask("cut")).rejects.toThrow();
});

test("Supabase's own client gets from the local one what it expects", async () => {
  const { id } = await supabase.addProject("Shop");
  supabase.projects.get(id)?.log("Sent");
  const apiUrl = server.url + supabase.path;
  const client = createSupabaseApiPlatform({ accessToken: "valid", apiUrl });
  expect(await client.account?.listProjects()).toMatchObject([{ id, status: "ACTIVE_HEALTHY" }]);
  expect(await client.branching?.listBranches(id)).toMatchObject([{ is_default: true }]);
  expect(await client.debugging?.getLogs(id, { service: "edge-function-runtime" })).toMatchObject({
    result: [{ event_message: "Sent", level: "info" }],
  });
  const files = [{ name: "index.ts", content: "" }];
  const upload = { name: "hello", entrypoint_path: "index.ts", files };
  expect(await client.functions?.deployEdgeFunction(id, upload)).toMatchObject({ slug: "hello" });
});
