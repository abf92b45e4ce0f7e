import type { FixtureResponse } from "@copilotkit/aimock";
import { beforeEach } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { serveForTests } from "./services/for-tests.ts";
import { ModelService } from "./services/models.ts";
import type { ServiceServer } from "./services/server.ts";

/** A local model needs neither a key nor a catalog. */
export const scriptedModelSelection = { provider: "lmstudio", name: "scripted" };

/** A text, or a text with more: `{ tools: { read_file: { file_path: "a.ts" } } }`. */
export type ModelReply =
  | string
  | {
      text?: string;
      reasoning?: string;
      /** The inputs of the tools that it calls, by name. */
      tools?: Record<string, object>;
      usage?: { input: number; output: number };
    };

export interface ModelRequest {
  messages: { role: string; content: string | object[] }[];
  tools?: { function: { name: string } }[];
  max_tokens?: number;
  temperature?: number;
}

const completions = /POST .*\/chat\/completions$/;

/** The model of a test's turns. It gives the replies that it was given, in their order. */
export class ScriptedModel {
  readonly service: ModelService;
  readonly server: ServiceServer;
  readonly #replies: ModelReply[] = [];

  constructor(service: ModelService, server: ServiceServer) {
    this.service = service;
    this.server = server;
    service.mock.on({}, () => toResponse(this.#replies.shift() ?? "No reply is scripted."));
  }

  /** Oldest first. */
  get requests(): ModelRequest[] {
    return this.server.requests
      .filter(({ method, path }) => completions.test(`${method} ${path}`))
      .map(({ body }) => JSON.parse(body) as ModelRequest);
  }

  reply(...replies: ModelReply[]): void {
    this.#replies.push(...replies);
  }

  // The following answer the next requests ahead of the replies.

  fail(status: number, message: string, { times = 1 } = {}): void {
    const init = { status, headers: { "retry-after-ms": "1" } };
    this.server.script(completions, () => Response.json({ error: { message } }, init), { times });
  }

  /** An answer that the test writes piece by piece, and that hangs until it is ended or cut. */
  stream(firstPiece = "") {
    let controller: ReadableStreamDefaultController<string>;
    const body = new ReadableStream<string>({ start: (own) => void (controller = own) });
    const send = (choice: object) =>
      controller.enqueue(`data: ${JSON.stringify({ choices: [choice] })}\n\n`);
    const write = (content: string) => send({ delta: { content } });
    const requested = Promise.withResolvers<void>();
    this.server.script(completions, () => {
      requested.resolve();
      const headers = { "content-type": "text/event-stream" };
      return new Response(body.pipeThrough(new TextEncoderStream()), { headers });
    });
    write(firstPiece);
    return {
      requested: requested.promise,
      write,
      end(finishReason = "stop", usage?: { prompt_tokens: number; completion_tokens: number }) {
        send({ delta: {}, finish_reason: finishReason });
        if (usage) controller.enqueue(`data: ${JSON.stringify({ choices: [], usage })}\n\n`);
        controller.close();
      },
      /** For a call whose input depends on the request. A string is sent as it is, as broken JSON. */
      endWithToolCall(name: string, input: object | string, finishReason = "tool_calls") {
        const call = {
          index: 0,
          id: "call_1",
          function: {
            name,
            arguments: typeof input === "string" ? input : JSON.stringify(input),
          },
        };
        send({ delta: { tool_calls: [call] }, finish_reason: finishReason });
        controller.close();
      },
      cut: () => controller.error(new Error("Cut by the test")),
    };
  }

  reset(): void {
    this.#replies.length = 0;
    this.server.reset();
  }
}

/** Serves the model and selects it before each test. Call it before `startTestHost`. */
export function scriptModel(): ScriptedModel {
  const service = new ModelService({ chunkSize: 40 });
  const model = new ScriptedModel(service, serveForTests(service));
  beforeEach(() => {
    model.reset();
    writeSettings({ selectedModel: scriptedModelSelection });
  });
  return model;
}

function toResponse(reply: ModelReply): FixtureResponse {
  if (typeof reply === "string") return { content: reply };
  const { text: content, reasoning, tools, usage } = reply;
  const toolCalls =
    tools &&
    Object.entries(tools).map(([name, input]) => ({ name, arguments: JSON.stringify(input) }));
  return {
    ...(content !== undefined && { content }),
    ...(toolCalls && { toolCalls }),
    reasoning,
    usage: usage && { prompt_tokens: usage.input, completion_tokens: usage.output },
  };
}
