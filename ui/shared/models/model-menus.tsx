import type { ReactNode } from "react";
import type { LocalModel } from "#bridge/contracts/language-model.ts";
import { MenuLabel, MenuSeparator, SubMenu } from "#ui/kit/menu.tsx";
import {
  candidateFromCatalogModel,
  useLanguageModelsByProviders,
} from "#ui/base/data/use-language-models.ts";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import { ModelRow, type RowActions } from "./model-row.tsx";
import { ModelIcon } from "./provider-icon.tsx";
import type { LocalModelList } from "./use-local-models.ts";

const countModels = ({ length }: readonly unknown[]) =>
  length === 1 ? "1 model" : `${length} models`;

/** One submenu for each provider that is set up and has models. */
export function CloudModelMenus({ actions }: { actions: RowActions }) {
  const catalog = useLanguageModelsByProviders();
  const providers = useLanguageModelProviders();
  if (catalog.isLoading || providers.isLoading) return <Note>Loading models...</Note>;

  const lists = Object.entries(catalog.data ?? {});
  if (lists.length === 0) return <Note>No models available</Note>;
  const groups = lists.filter(
    ([id, models]) => id !== "auto" && models.length > 0 && providers.isProviderSetup(id),
  );
  if (groups.length === 0) {
    return (
      <Note>No providers configured. Add an API key in provider settings to see cloud models.</Note>
    );
  }
  return groups.map(([provider, models]) => {
    const name = providers.data?.find(({ id }) => id === provider)?.name ?? provider;
    return (
      <ProviderMenu key={provider} provider={provider} name={name} status={countModels(models)}>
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

const localServers = {
  ollama: {
    name: "Ollama",
    errorHint: () => "Is Ollama running?",
    empty: "No local models found",
    emptyHint: "Ensure Ollama is running and models are pulled.",
  },
  lmstudio: {
    name: "LM Studio",
    errorHint: (error: Error) => error.message,
    empty: "No loaded models found",
    emptyHint: "Ensure LM Studio is running and models are loaded.",
  },
};

interface LocalModelMenuProps {
  provider: LocalModel["provider"];
  list: LocalModelList;
  actions: RowActions;
}

export function LocalModelMenu(props: LocalModelMenuProps) {
  const { provider, list } = props;
  return (
    <ProviderMenu
      provider={provider}
      name={localServers[provider].name}
      status={localStatus(list)}
      disabled={list.loading}
    >
      <LocalModelRows {...props} />
    </ProviderMenu>
  );
}

function localStatus({ loading, error, models }: LocalModelList): ReactNode {
  if (loading) return "Loading...";
  if (error) return <span className="text-danger">Error loading</span>;
  return models.length > 0 ? countModels(models) : "None available";
}

function LocalModelRows({ provider, list, actions }: LocalModelMenuProps) {
  const { models, loading, error } = list;
  const { errorHint, empty, emptyHint } = localServers[provider];
  if (loading && models.length === 0) return <Note>Loading models...</Note>;
  if (error) return <Note title="Error loading models">{errorHint(error)}</Note>;
  if (models.length === 0) return <Note title={empty}>{emptyHint}</Note>;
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
  return (
    <SubMenu
      label={name}
      description={status}
      icon={<ModelIcon providerId={provider} />}
      disabled={disabled}
    >
      <MenuLabel>{name} Models</MenuLabel>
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
