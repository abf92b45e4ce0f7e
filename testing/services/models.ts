import { LLMock } from "@copilotkit/aimock";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { LocalModelServer } from "./local-models.ts";
import { refuseModelCall } from "./model-rules.ts";
import { forward, type LocalService } from "./server.ts";

/** Each has a path of its own, so that its requests are known. Below "/v1" is a server of the user. */
const addresses = {
  OPENAI_BASE_URL: "/openai/v1",
  ANTHROPIC_BASE_URL: "/anthropic/v1",
  GOOGLE_GEMINI_BASE_URL: "/google/v1beta",
  GOOGLE_VERTEX_BASE_URL: "/vertex",
  OPENROUTER_BASE_URL: "/openrouter/api/v1",
  AZURE_BASE_URL: "/azure/v1",
  XAI_BASE_URL: "/xai/v1",
  AWS_ENDPOINT_URL_BEDROCK_RUNTIME: "/bedrock",
  MINIMAX_BASE_URL: "/minimax/v1",
  OLLAMA_HOST: "/ollama",
  LM_STUDIO_BASE_URL_FOR_TESTING: "/lmstudio",
};
const ownPath = new RegExp(
  `^/(${Object.values(addresses)
    .map((path) => path.split("/")[1])
    .join("|")})(?=/)`,
);

/**
 * The model providers. A server that others wrote does not share our misunderstandings of their
 * protocols; script it through `mock.on(match, response, options)`. What the real ones refuse, and it
 * does not, stands in `model-rules.ts`.
 *
 * - A tool call needs `finishReason: "stop"`, or Gemini's is silently not run.
 * - `reasoning` in a response breaks xAI and Bedrock.
 * - It normalises its journal: check bodies in the server's `requests`.
 * - Usage is 0 unless the response gives it.
 */
export class ModelService implements LocalService {
  readonly path = "/models";
  readonly mock: LLMock;
  readonly #local = {
    ollama: new LocalModelServer("ollama"),
    lmstudio: new LocalModelServer("lmstudio"),
  };

  constructor({ chunkSize = 8 } = {}) {
    this.mock = new LLMock({ port: 0, chunkSize });
  }

  start = () => this.mock.start();
  stop = () => this.mock.stop();

  async respond(request: Request, path: string): Promise<Response> {
    const provider = ownPath.exec(path)?.[1] ?? "custom";
    const rest = path.replace(ownPath, "");
    const text = await request.clone().text();
    const json = parseJson(text);
    const body = isRecord(json) ? json : {};
    const model = String(body.model).replace(/:latest$/, "");

    const server =
      provider === "ollama" || provider === "lmstudio" ? this.#local[provider] : undefined;
    const own = server?.respond(`${request.method} ${rest}`, body);
    if (own) return own;
    const { headers } = request;
    const refusal = refuseModelCall({
      provider,
      url: new URL(request.url),
      key: [
        headers.get("authorization"),
        headers.get("x-api-key"),
        headers.get("x-goog-api-key"),
      ].join(""),
      model,
      body,
      text,
      contextWindow: server?.load(model, body) ?? Infinity,
    });
    if (refusal) return refusal;
    const response = await forward(request, this.mock.url + rest);
    return provider in thoughtFields
      ? renameThoughts(response, thoughtFields[provider]!)
      : response;
  }

  env(url: string): Record<string, string> {
    return Object.fromEntries(Object.entries(addresses).map(([name, path]) => [name, url + path]));
  }
}

/** Where a provider's answer has its thoughts; the server writes those of a third protocol. */
const thoughtFields: Partial<Record<string, string>> = {
  ollama: '"thinking":$1',
  openrouter:
    '"reasoning":$1,"reasoning_details":[{"type":"reasoning.text","text":$1,"signature":"s"}]',
};

function renameThoughts(response: Response, field: string): Response {
  const rename = new TransformStream<string, string>({
    transform: (text, out) =>
      out.enqueue(text.replaceAll(/"reasoning_content":("(?:[^"\\]|\\.)*")/g, field)),
  });
  const body = response.body
    ?.pipeThrough(new TextDecoderStream())
    .pipeThrough(rename)
    .pipeThrough(new TextEncoderStream());
  return new Response(body, response);
}
