import { LLMock } from "@copilotkit/aimock";
import { forward, type LocalService } from "./server.ts";

/**
 * The model providers. A server that others wrote does not share our misunderstandings of their
 * protocols; script it through `mock.on(match, response, options)`.
 *
 * - A tool call needs `finishReason: "stop"`, or Gemini's is silently not run.
 * - `reasoning` in a response breaks xAI and Bedrock.
 * - It accepts invalid requests and normalises its journal: check bodies in the server's `requests`.
 * - Usage is 0 unless the response gives it.
 */
export class ModelService implements LocalService {
  readonly path = "/models";
  readonly mock: LLMock;

  constructor({ chunkSize = 8 } = {}) {
    this.mock = new LLMock({ port: 0, chunkSize });
  }

  start = () => this.mock.start();
  stop = () => this.mock.stop();
  respond = (request: Request, path: string) => forward(request, this.mock.url + path);

  env(url: string): Record<string, string> {
    return {
      OPENAI_BASE_URL: `${url}/v1`,
      ANTHROPIC_BASE_URL: `${url}/v1`,
      GOOGLE_GEMINI_BASE_URL: `${url}/v1beta`,
      GOOGLE_VERTEX_BASE_URL: url,
      OPENROUTER_BASE_URL: `${url}/v1`,
      AZURE_BASE_URL: `${url}/v1`,
      XAI_BASE_URL: `${url}/v1`,
      AWS_ENDPOINT_URL_BEDROCK_RUNTIME: url,
      MINIMAX_BASE_URL: `${url}/v1`,
      OLLAMA_HOST: url,
      LM_STUDIO_BASE_URL_FOR_TESTING: url,
    };
  }
}
