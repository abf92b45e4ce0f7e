/*
 * Renders the settings for the default model, the router's own model and the models that the
 * router may choose between. The first two are a shared picker in a row. The candidate list joins
 * the stored selections with the catalog of each provider: both sides are reduced to a key, a
 * checkbox is checked when its key is among the stored ones, and a click rewrites the stored list.
 */
import { modelSelectionKey } from "#bridge/shared/model-effort.ts";
import type { ModelSelection } from "#bridge/shared/settings-record.ts";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { ModelPicker } from "#ui/shared/models/model-picker.tsx";
import {
  candidateFromCatalogModel,
  findModelInCatalog,
  useLanguageModelsByProviders,
} from "#ui/base/data/use-language-models.ts";
import {
  isOffered,
  useLanguageModelProviders,
} from "#ui/base/data/use-language-model-providers.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useSettingWriter } from "./use-setting-writer.ts";

/**
 * Shared by both pickers so that they look like the select rows around them.
 */
const likeSelect = {
  variant: "line",
  size: "md",
  className: "w-sm justify-between bg-paper px-2",
} as const;

export function DefaultModelSetting() {
  const { t } = useTranslator("settings");
  return (
    <SettingRow label={t("rows.defaultModel")} description={t("rows.usedNewChatsTasks")}>
      <ModelPicker {...likeSelect} />
    </SettingRow>
  );
}

export function RouterModelSetting() {
  const { t } = useTranslator("settings");
  return (
    <SettingRow
      label={t("rows.routerModel")}
      description={t("rows.modelDecidesWhichCandidate")}
      className="border-b-0"
    >
      <ModelPicker settingKey="routerModel" {...likeSelect} />
    </SettingRow>
  );
}

export function RouterCandidateModels() {
  const { t } = useTranslator("settings");
  const { settings, change } = useSettingWriter();
  const { data: providers = [] } = useLanguageModelProviders();
  const { data: catalog = {} } = useLanguageModelsByProviders();
  // Lists the providers to leave out rather than those to keep. A catalog entry whose provider is
  // unknown, as while the providers still load, is therefore shown, with its id as the heading.
  const hidden = providers.filter((provider) => !isOffered(provider)).map(({ id }) => id);
  const groups = Object.entries(catalog).filter(
    ([id, models]) => models.length > 0 && !hidden.includes(id),
  );
  /** A custom model may have another name than when it was chosen. */
  const keyOf = (stored: ModelSelection) => {
    // Takes the catalog's present name before building the key, because the checkboxes build
    // theirs from the catalog. A model that the catalog lacks keeps its stored name and so still
    // has a key.
    const name = findModelInCatalog(catalog, stored)?.apiName ?? stored.name;
    return modelSelectionKey({ ...stored, name });
  };
  const chosenKeys = new Set(settings?.autoModelCandidates?.map(keyOf));

  // Builds the new list from the settings that change passes in, not from those of this render.
  const choose = (candidate: ModelSelection, isChosen: boolean) =>
    change(({ autoModelCandidates = [] }) => {
      const key = modelSelectionKey(candidate);
      // Drops each entry with this key, so unchecking A in [A, B, A] leaves [B]. Checking appends
      // the candidate at the end, and the filter keeps it from being there twice.
      const others = autoModelCandidates.filter((other) => keyOf(other) !== key);
      return { autoModelCandidates: isChosen ? [...others, candidate] : others };
    });

  if (groups.length === 0)
    return (
      <p className="border-b pb-3 text-small text-2">{t("rows.connectProviderChooseCandidate")}</p>
    );
  return (
    <div className="border-b pb-3">
      <p className="mb-2 text-small text-2">{t("rows.modelAutoUsesCandidate")}</p>
      <div
        role="group"
        aria-label={t("rows.candidateModels")}
        className="relative flex max-h-sm flex-col gap-3 overflow-y-auto rounded-2 border bg-sunken p-3"
      >
        {groups.map(([providerId, models]) => (
          <section key={providerId}>
            <h3 className="mb-1 text-small font-semibold text-2">
              {providers.find(({ id }) => id === providerId)?.name ?? providerId}
            </h3>
            <div className="grid grid-cols-2 gap-x-4 gap-y-1">
              {models.map((model) => {
                const candidate = candidateFromCatalogModel(providerId, model);
                const key = modelSelectionKey(candidate);
                return (
                  <Checkbox
                    key={key}
                    label={model.displayName || model.apiName}
                    checked={chosenKeys.has(key)}
                    onCheckedChange={(isChosen) => choose(candidate, isChosen)}
                  />
                );
              })}
            </div>
          </section>
        ))}
      </div>
    </div>
  );
}
