import { z } from "zod";
import { externalError, notFoundError } from "#bridge/shared/errors.ts";
import { modelIsGone } from "#bridge/shared/models/turn-errors.ts";
import { getOllamaBaseUrl } from "../addresses.ts";
import { connect } from "./connect.ts";
import { fitWindow } from "./window.ts";

const modelSchema = z.object({
  capabilities: z.array(z.string()).optional(),
  /** The parameters in the model's Modelfile, one a line. */
  parameters: z.string().default(""),
  model_info: z.record(z.string(), z.unknown()),
});
const refusalSchema = z.object({ error: z.string() });
const runningSchema = z.object({
  models: z.array(z.object({ name: z.string(), context_length: z.number().optional() })),
});

export interface OllamaModelInfo {
  /** In tokens; the second is what its Modelfile asks for. */
  largestWindow: number | undefined;
  ownWindow: number;
  takesTools: boolean;
  thinks: boolean;
  /** The model is asked for an amount of thought, others only for some. */
  hasEfforts: boolean;
}

/** Undefined when something else answers at Ollama's address, which may know only OpenAI's protocol. */
export async function findOllamaModel(model: string): Promise<OllamaModelInfo | undefined> {
  const response = await connect("Ollama", getOllamaBaseUrl(), "/api/show", { model });
  const answer: unknown = await response.json().catch(() => undefined);
  const refusal = refusalSchema.safeParse(answer);
  if (refusal.success)
    throw response.status === 404
      ? notFoundError(modelIsGone(model))
      : externalError(refusal.data.error);
  const found = modelSchema.safeParse(answer);
  if (!response.ok || !found.success) return undefined;
  const { capabilities, parameters, model_info: info } = found.data;
  const architecture = String(info["general.architecture"]);
  const largestWindow = info[`${architecture}.context_length`];
  return {
    largestWindow: typeof largestWindow === "number" ? largestWindow : undefined,
    ownWindow: Number(/^num_ctx\s+(\d+)/m.exec(parameters)?.[1] ?? 0),
    // Old versions do not say it.
    takesTools: capabilities?.includes("tools") ?? true,
    thinks: capabilities?.includes("thinking") ?? false,
    hasEfforts: architecture === "gptoss",
  };
}

/** The window that the model is asked to have for a call; it keeps a larger one. */
export async function ollamaWindow(
  model: string,
  { largestWindow: largest, ownWindow = 0 }: Partial<OllamaModelInfo>,
  needed = 0,
): Promise<number> {
  const response = await connect("Ollama", getOllamaBaseUrl(), "/api/ps");
  const running = runningSchema.safeParse(await response.json().catch(() => undefined));
  const loaded = running.data?.models.find(({ name }) => withTag(name) === withTag(model));
  return fitWindow({ loaded: Math.max(ownWindow, loaded?.context_length ?? 0), largest, needed });
}

const withTag = (name: string) => (name.includes(":") ? name : `${name}:latest`);
