/*
 * Builds the provider submenus of a model menu, for cloud providers from the catalog and for local
 * servers from lists that the caller loads and passes in. Both kinds share one submenu frame and
 * one row component, and hand the caller's row actions down unchanged. Where there are no rows to
 * show, a note takes their place and tells loading, failure and emptiness apart.
 */
import type { ReactNode } from "react";
import type { LocalModel } from "#bridge/contracts/language-model.ts";
import { MenuLabel, MenuSeparator, SubMenu } from "#ui/kit/menu.tsx";
import {
  candidateFromCatalogModel,
  useLanguageModelsByProviders,
} from "#ui/base/data/use-language-models.ts";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator, verbatim } from "#ui/base/translations/translator.ts";
import { ModelRow, type RowActions } from "./model-row.tsx";
import { ModelIcon } from "./provider-icon.tsx";
import type { LocalModelList } from "./use-local-models.ts";

const countModels = ({ length: count }: readonly unknown[]) =>
  phrase("home:shared.models.modelCount", { count });

/** One submenu for each provider that is set up and has models. */
export function CloudModelMenus({ actions }: { actions: RowActions }) {
  const { t } = useTranslator("home");
  // The catalog says which models exist and the provider query says which providers are set up.
  // Both must have loaded, or the filter below could report that no provider is configured too
  // early.
  const catalog = useLanguageModelsByProviders();
  const providers = useLanguageModelProviders();
  if (catalog.isLoading || providers.isLoading)
    return <Note>{t("shared.models.loadingModels")}</Note>;

  const lists = Object.entries(catalog.data ?? {});
  // An empty catalog gets its own note, since setting up a provider is not the answer to it.
  if (lists.length === 0) return <Note>{t("shared.models.noModelsAvailable")}</Note>;
  // The "auto" entry gets no submenu here, and neither does a provider without models or without
  // setup. With only an OpenAI key, for example, just the OpenAI group is left.
  const groups = lists.filter(
    ([id, models]) => id !== "auto" && models.length > 0 && providers.isProviderSetup(id),
  );
  if (groups.length === 0) {
    return <Note>{t("shared.models.noProvidersConfiguredAdd")}</Note>;
  }
  return groups.map(([provider, models]) => {
    // Falls back to the provider's id when the provider list has no entry for it.
    const name = providers.data?.find(({ id }) => id === provider)?.name ?? provider;
    return (
      <ProviderMenu key={provider} provider={provider} name={name} status={t(countModels(models))}>
        {models.map((model) => (
          <ModelRow
            key={model.id ?? model.apiName}
            model={candidateFromCatalogModel(provider, model)}
            catalogModel={model}
            displayName={model.displayName}
            actions={actions}
          />
        ))}
      </ProviderMenu>
    );
  });
}

// Not translated: names of products.
const localServers = {
  ollama: {
    name: "Ollama",
    // Ollama's hint is a fixed text that ignores the error, while LM Studio's below shows the
    // error's own message untranslated. Both are functions so that the rows can call either in the
    // same way.
    errorHint: () => phrase("home:shared.models.ollamaRunning"),
    empty: phrase("home:shared.models.noLocalModelsFound"),
    emptyHint: phrase("home:shared.models.ensureOllamaRunningModels"),
  },
  lmstudio: {
    name: "LM Studio",
    errorHint: (error: Error) => verbatim(error.message),
    empty: phrase("home:shared.models.noLoadedModelsFound"),
    emptyHint: phrase("home:shared.models.ensureLmStudioRunning"),
  },
};

interface LocalModelMenuProps {
  provider: LocalModel["provider"];
  list: LocalModelList;
  actions: RowActions;
}

export function LocalModelMenu(props: LocalModelMenuProps) {
  const { t } = useTranslator();
  const { provider, list } = props;
  return (
    <ProviderMenu
      provider={provider}
      name={localServers[provider].name}
      status={
        <span className={list.error ? "text-danger" : undefined}>{t(localStatus(list))}</span>
      }
      disabled={list.loading}
    >
      <LocalModelRows {...props} />
    </ProviderMenu>
  );
}

/**
 * The order matters: loading hides an earlier error, and an error hides the count of models that
 * may still be in the list.
 */
function localStatus({ loading, error, models }: LocalModelList): Phrase {
  if (loading) return phrase("common:loading");
  if (error) return phrase("home:shared.models.errorLoading");
  return models.length > 0 ? countModels(models) : phrase("home:shared.models.noneAvailable");
}

function LocalModelRows({ provider, list, actions }: LocalModelMenuProps) {
  const { t } = useTranslator("home");
  const { models, loading, error } = list;
  const { errorHint, empty, emptyHint } = localServers[provider];
  // Rows that are already there stay during a reload; the loading note appears only when there is
  // nothing to show yet.
  if (loading && models.length === 0) return <Note>{t("shared.models.loadingModels")}</Note>;
  // An error replaces the rows even if models from an earlier load remain.
  if (error)
    return <Note title={t("shared.models.errorLoadingModels")}>{t(errorHint(error))}</Note>;
  if (models.length === 0) return <Note title={t(empty)}>{t(emptyHint)}</Note>;
  return models.map(({ modelName, displayName }) => (
    <ModelRow
      key={modelName}
      model={{ provider, name: modelName }}
      catalogModel={undefined}
      displayName={displayName}
      actions={actions}
    />
  ));
}

interface ProviderMenuProps {
  provider: string;
  name: string;
  status: ReactNode;
  disabled?: boolean;
  children: ReactNode;
}

function ProviderMenu({ provider, name, status, disabled, children }: ProviderMenuProps) {
  const { t } = useTranslator("home");
  return (
    <SubMenu
      label={name}
      description={status}
      icon={<ModelIcon providerId={provider} />}
      disabled={disabled}
    >
      <MenuLabel>{t("shared.models.models2", { name })}</MenuLabel>
      <MenuSeparator />
      {children}
    </SubMenu>
  );
}

function Note({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <div className="max-w-sm px-2 py-1.5">
      {title && <div>{title}</div>}
      <div className="text-small text-2">{children}</div>
    </div>
  );
}
