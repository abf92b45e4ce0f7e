import { dispatch, type Routes } from "./routes.ts";

interface LocalCall {
  /** The context windows of the loaded models, in tokens. */
  windows: Map<string, number>;
  body: Record<string, unknown>;
  model: string;
}

/** The tag says which of a model's files is meant. */
const nameOf = (model: string) => model.replace(/:latest$/, "");

/** The models that are on the disk; each takes up to 131,072 tokens. */
const files = ["scripted", "qwen3", "gemma3", "mistral"];
const largestWindow = 131_072;
const usualWindow = 4096;

const ollamaRoutes: Routes<LocalCall> = {
  "GET /api/tags": () => ({ models: files.map((name) => ({ name: `${name}:latest` })) }),
  "GET /api/ps": ({ windows }) => ({
    models: Array.from(windows, ([name, context_length]) => ({
      name: `${name}:latest`,
      context_length,
    })),
  }),
  "POST /api/show": ({ model }) =>
    files.includes(model)
      ? {
          capabilities: [
            "completion",
            ...(model === "gemma3" ? ["vision"] : ["tools", "thinking"]),
          ],
          model_info: { "general.architecture": "qwen3", "qwen3.context_length": largestWindow },
        }
      : Response.json({ error: `model '${model}' not found` }, { status: 404 }),
};

const lmStudioRoutes: Routes<LocalCall> = {
  "GET /api/v0/models": ({ windows }) => ({
    data: files.map((id) => ({
      id,
      type: "llm",
      max_context_length: largestWindow,
      loaded_context_length: windows.get(id),
    })),
  }),
  "POST /api/v1/models/unload": ({ windows, body }) => {
    windows.delete(String(body.instance_id));
  },
  "POST /api/v1/models/load": ({ windows, body, model }) => {
    // A second copy would get a name of its own.
    if (!windows.has(model)) windows.set(model, Number(body.context_length ?? usualWindow));
  },
};

/** What Ollama and LM Studio do beside answering: they load models, each with a context window. */
export class LocalModelServer {
  readonly #routes: Routes<LocalCall>;
  /** The model of most tests has all tools, which need a large one. */
  readonly #windows = new Map([["scripted", largestWindow]]);

  constructor(provider: "ollama" | "lmstudio") {
    this.#routes = provider === "ollama" ? ollamaRoutes : lmStudioRoutes;
  }

  respond(line: string, body: Record<string, unknown>): Promise<Response> | undefined {
    const call = { windows: this.#windows, body, model: nameOf(String(body.model)) };
    return line in this.#routes ? dispatch(this.#routes, line, call) : undefined;
  }

  /** A call loads its model. Only Ollama's own protocol can ask for a larger window. */
  load(model: string, body: Record<string, unknown>): number {
    const { options } = body as { options?: { num_ctx?: number } };
    const window = options?.num_ctx ?? this.#windows.get(nameOf(model)) ?? usualWindow;
    this.#windows.set(nameOf(model), window);
    return window;
  }
}
