import type {
  ModelSelection,
  ResolvedModelSelection,
  UserSettings,
} from "#bridge/shared/settings-record.ts";
import { findProvider } from "./catalog/lists.ts";
import { findCatalogModel, resolveModelSelection } from "./catalog/selection.ts";
import { isGatewayInUse } from "./gateway/access.ts";
import { findProviderKey } from "./provider-key.ts";

/**
 * Replaces the model "auto" by the first of the user's candidates that can be called. Without
 * such a candidate it stays, and its client makes the built-in choice.
 */
export async function chooseAutoCandidate(
  model: ResolvedModelSelection,
  settings: UserSettings,
): Promise<ResolvedModelSelection> {
  if (model.provider !== "auto" || model.name !== "auto") return model;
  for (const candidate of settings.autoModelCandidates ?? []) {
    if (await canBeCalled(candidate, settings))
      return resolveModelSelection({ model: candidate, preferredEffortLevel: model.effortLevel });
  }
  return model;
}

async function canBeCalled(candidate: ModelSelection, settings: UserSettings): Promise<boolean> {
  const provider = await findProvider(candidate.provider);
  if (!provider) return false;
  const hasAccess =
    (isGatewayInUse(settings) && provider.gatewayPrefix !== undefined) ||
    // The user's own server may need no key.
    provider.type === "custom" ||
    settings.providerSettings[provider.id]?.serviceAccountKey !== undefined ||
    (await findProviderKey(provider, settings)) !== undefined;
  // A model that has left the catalog can no longer be unticked in the settings.
  return hasAccess && (await findCatalogModel(candidate)) !== undefined;
}
