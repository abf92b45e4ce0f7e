import type { LanguageModelV4 } from "@ai-sdk/provider";
import { Semaphore } from "#host/base/semaphore.ts";
import type { OpenCodeModelRef, OpenCodePlugin, OpenCodeProviderRegistry } from "./module.ts";

const openCodeModelSlotCount = 4;
const providerID = "morvint-runtime";
const providerPackage = "@ai-sdk/openai-compatible";

const keyOf = (model: OpenCodeModelRef) => `${model.providerID}/${model.id}`;

/** Lends our model clients to the runtime, which knows them as the numbered models of one provider. */
export class ModelBridge {
  readonly #lent = new Map<string, LanguageModelV4>();
  #freeSlots: OpenCodeModelRef[] = [];
  #permits = new Semaphore(1);

  readonly plugin: OpenCodePlugin = {
    id: "morvint-language-model-bridge",
    setup: (host) => {
      host.transformProviders(addSlotProvider);
      host.hook("sdk", (call) => {
        const model = this.#lent.get(keyOf(call.model));
        if (model) call.sdk = Object.assign(() => model, { languageModel: () => model });
      });
      host.hook("language", (call) => {
        call.language = this.#lent.get(keyOf(call.model)) ?? call.language;
      });
    },
  };

  /** Picks the slots from the models that the runtime lists. */
  adoptSlots(models: OpenCodeModelRef[]): void {
    this.#freeSlots = models
      .filter((model) => model.providerID === providerID)
      .map(({ id }) => ({ id, providerID }));
    if (this.#freeSlots.length === 0)
      throw new Error("OpenCode did not expose a model slot for the Morvint model bridge");
    this.#permits = new Semaphore(this.#freeSlots.length);
  }

  /** Waits for a free slot, which stands for `model` until the work ends. */
  withSlot<T>(
    model: LanguageModelV4,
    signal: AbortSignal,
    work: (slot: OpenCodeModelRef) => Promise<T>,
  ): Promise<T> {
    return this.#permits.run(async () => {
      const slot = this.#freeSlots.shift()!;
      this.#lent.set(keyOf(slot), model);
      try {
        return await work(slot);
      } finally {
        this.#lent.delete(keyOf(slot));
        this.#freeSlots.push(slot);
      }
    }, signal);
  }
}

/** Copies of the runtime's own records, which hold fields that we know nothing of. */
function addSlotProvider(registry: OpenCodeProviderRegistry): void {
  const builtIn = registry.get("opencode");
  const [template] = builtIn?.models.values() ?? [];
  if (!builtIn || !template) return;
  const ours = { package: providerPackage, settings: {} };
  const info = {
    ...builtIn.provider,
    ...ours,
    id: providerID,
    name: "Morvint runtime",
    integrationID: undefined,
  };
  const models = Array.from({ length: openCodeModelSlotCount }, (_, index) => ({
    ...template,
    ...ours,
    id: `slot-${index}`,
    modelID: `slot-${index}`,
    providerID,
    name: `Morvint model slot ${index + 1}`,
    variants: [],
  }));
  registry.add({ info, models });
}
