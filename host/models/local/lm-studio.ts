import { z } from "zod";
import { externalError, preconditionError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { getLmStudioBaseUrl } from "../addresses.ts";
import { describeModelError } from "../clients/describe-error.ts";
import { connect } from "./connect.ts";
import { fitWindow } from "./window.ts";

const logger = createLogger("lmstudio_handler");

const modelSchema = z.object({
  id: z.string(),
  type: z.string().optional(),
  max_context_length: z.number().optional(),
  /** Absent while the model is not loaded. */
  loaded_context_length: z.number().optional(),
});
const listSchema = z.object({ data: z.array(modelSchema) });

export type LmStudioModel = z.infer<typeof modelSchema>;

/** Undefined when the server does not answer with a list. */
export async function readLmStudioModels(): Promise<LmStudioModel[] | undefined> {
  const response = await connect("LM Studio", getLmStudioBaseUrl(), "/api/v0/models");
  const list = listSchema.safeParse(await response.json().catch(() => null));
  return response.ok ? list.data?.data : undefined;
}

async function findModel(name: string): Promise<LmStudioModel | undefined> {
  return (await readLmStudioModels())?.find(({ id }) => id === name);
}

const windowFor = (model: LmStudioModel | undefined, needed = 0) =>
  fitWindow({ loaded: model?.loaded_context_length, largest: model?.max_context_length, needed });

export async function lmStudioWindow(name: string) {
  const model = await findModel(name);
  return { present: windowFor(model), largest: model?.max_context_length };
}

/**
 * Loads the model with a context window that holds the call. By itself the server takes one of a few
 * thousand tokens, which no request of ours fits in.
 */
export async function loadForCall(name: string, needed: number): Promise<void> {
  const model = await findModel(name);
  if (!model) return;
  const window = windowFor(model, needed);
  const loaded = model.loaded_context_length ?? 0;
  if (loaded >= Math.min(window, needed)) return;
  logger.info(`Loading ${name} with a context window of ${window} tokens instead of ${loaded}`);
  const address = getLmStudioBaseUrl();
  // Else the server would keep both.
  if (loaded > 0)
    await connect("LM Studio", address, "/api/v1/models/unload", { instance_id: name });
  const response = await connect("LM Studio", address, "/api/v1/models/load", {
    model: name,
    context_length: window,
  });
  // An older server does not know the request, and loads the model for the call.
  if (!response.ok && response.status !== 404) {
    const reason = describeModelError({ responseBody: await response.text() });
    throw externalError(
      `LM Studio could not load ${name} with a context length of ${window} tokens: ${reason} Load it there with at least ${needed}, or choose a smaller model.`,
    );
  }
  const { loaded_context_length: result } = (await findModel(name)) ?? {};
  if (result !== undefined && result < Math.min(window, needed)) {
    throw preconditionError(
      `LM Studio has loaded ${name} with a context length of ${result} tokens, which is too short for this request. Load it there with a context length of ${window}.`,
    );
  }
}
