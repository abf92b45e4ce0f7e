/*
 * Shows language model providers as a grid of cards: running local servers first, then the
 * providers that can be set up, and a last card that adds a custom one. The list holds the state
 * of both dialogs, while a provider card just reports its clicks: edit hands the provider to the
 * add and edit dialog, delete puts its id into `idToDelete`, which opens the confirmation. A click
 * on the card itself leads to the provider's own page. During loading, placeholders stand in the
 * same grid, and a load error replaces the grid with a banner.
 */
import { useNavigate } from "@tanstack/react-router";
import { Gift, Pencil, Plus, Trash2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { Dot } from "#ui/kit/dot.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { Tile } from "#ui/kit/tile.tsx";
import { ModelIcon } from "#ui/shared/models/provider-icon.tsx";
import { useRunningLocalServers } from "#ui/shared/models/use-local-models.ts";
import {
  isOffered,
  useLanguageModelProviders,
} from "#ui/base/data/use-language-model-providers.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useEditDialog } from "../use-edit-dialog.ts";
import { CustomProviderDialog } from "./custom-provider-dialog.tsx";
import { useCustomProviderMutations } from "./use-custom-provider-mutations.ts";

/**
 * Shared by the provider cards and the card that adds one, so that both fill their grid cell and
 * stack a title over its details from the left.
 */
const cardButton = "size-full flex-col items-start justify-start gap-2 p-3 text-left";

/** Local servers need no setup. */
const canBeSetUp = (provider: LanguageModelProvider) =>
  provider.type !== "local" && isOffered(provider);

/**
 * The hooks stand above the early returns, since React needs the same hooks in the same order on
 * each render. Loading and error cover the whole list, local servers and the add card included,
 * because they return before a card is built.
 */
export function ModelProviderList() {
  const { t } = useTranslator("settings");
  const { data: providers = [], isLoading, error, isProviderSetup } = useLanguageModelProviders();
  const local = useRunningLocalServers();
  // One dialog serves two cases: `show(provider)` edits that provider, `show()` without an
  // argument adds a new one. `dialog.key` becomes the React key, so a changed key mounts the
  // dialog anew and drops its earlier local state.
  const dialog = useEditDialog<LanguageModelProvider>();
  // Both the target and the open state of the confirmation: null means closed. Confirming keeps
  // the id until the deletion has settled, so the dialog can stay up with its button disabled
  // meanwhile. It then closes on success and failure alike; a failure is reported by the toast in
  // `useProviderMutation`.
  const [idToDelete, setIdToDelete] = useState<string | null>(null);
  const { deleteProvider } = useCustomProviderMutations();

  if (isLoading) return <LoadingCards />;
  if (error) {
    return (
      <Banner variant="danger" title={t("common:error")} className="mt-4">
        {t("ai.failedToLoadProviders", { message: error.message })}
      </Banner>
    );
  }
  // Local cards are keyed by name and take their icon from the first model, so names must be
  // unique and each server needs at least one model. `canBeSetUp` keeps providers of type `local`
  // out of the second group.
  return (
    <CardGrid>
      {local.map(({ name, models }) => (
        <Card key={name} className="flex flex-col gap-2 p-3">
          <CardTitle icon={<ModelIcon providerId={models[0]!.provider} />}>{name}</CardTitle>
          <span className="flex min-w-0 items-center gap-2 text-small text-2">
            <Badge variant="ok">
              <Dot variant="ok" />
              {t("common:ready")}
            </Badge>
            <span className="truncate">
              {models.map(({ displayName }) => displayName).join(", ")}
            </span>
          </span>
        </Card>
      ))}
      {providers.filter(canBeSetUp).map((provider) => (
        <ProviderCard
          key={provider.id}
          provider={provider}
          isReady={isProviderSetup(provider.id)}
          onEdit={() => dialog.show(provider)}
          onDelete={() => setIdToDelete(provider.id)}
        />
      ))}
      <Button
        className={`${cardButton} border-dashed bg-transparent`}
        onClick={() => dialog.show()}
      >
        <CardTitle icon={<Plus />}>{t("ai.addCustomProvider")}</CardTitle>
        <span className="text-small font-normal whitespace-normal text-2">
          {t("ai.connectCustomEndpoint")}
        </span>
      </Button>
      <CustomProviderDialog
        key={dialog.key}
        open={dialog.open}
        onOpenChange={dialog.onOpenChange}
        editingProvider={dialog.item}
      />
      <ConfirmDialog
        isOpen={idToDelete !== null}
        title={t("ai.deleteCustomProvider")}
        message={t("ai.deleteProviderConfirmation")}
        confirmText={t(deleteProvider.isPending ? "common:deleting" : "ai.deleteProviderAction")}
        confirmDisabled={deleteProvider.isPending}
        onConfirm={() =>
          idToDelete && deleteProvider.mutate(idToDelete, { onSettled: () => setIdToDelete(null) })
        }
        onCancel={() => setIdToDelete(null)}
      />
    </CardGrid>
  );
}

interface ProviderCardProps {
  provider: LanguageModelProvider;
  isReady: boolean;
  onEdit: () => void;
  onDelete: () => void;
}

/**
 * The edit and delete buttons are siblings laid over the card's button, not children of it. A
 * button inside a button is invalid HTML, and their clicks would bubble up and navigate as well.
 */
function ProviderCard({ provider, isReady, onEdit, onDelete }: ProviderCardProps) {
  const { t } = useTranslator("settings");
  const navigate = useNavigate();
  // Decides about the edit and delete buttons, and also makes `CardTitle` leave room at the right,
  // so that a long name does not run under them.
  const isCustom = provider.type === "custom";
  return (
    <div className="relative min-w-0">
      <Button
        className={cardButton}
        onClick={() =>
          void navigate({ to: "/providers/$provider", params: { provider: provider.id } })
        }
      >
        <CardTitle icon={<ModelIcon providerId={provider.id} />} hasActions={isCustom}>
          {provider.name}
        </CardTitle>
        <span className="flex flex-wrap gap-1">
          <Badge variant={isReady ? "ok" : "plain"}>
            {isReady && <Dot variant="ok" />}
            {t(isReady ? "common:ready" : "common:needsSetup")}
          </Badge>
          {provider.hasFreeTier && (
            <Badge hue="sky">
              <Gift />
              {t("ai.freeTierAvailable")}
            </Badge>
          )}
        </span>
      </Button>
      {isCustom && (
        <div className="absolute top-2 right-2 flex">
          <IconButton
            size="sm"
            label={t("ai.editProvider")}
            data-testid="edit-custom-provider"
            onClick={onEdit}
          >
            <Pencil />
          </IconButton>
          <IconButton
            size="sm"
            label={t("ai.deleteProvider")}
            data-testid="delete-custom-provider"
            onClick={onDelete}
          >
            <Trash2 className="text-danger" />
          </IconButton>
        </div>
      )}
    </div>
  );
}

function CardTitle(props: { icon: ReactNode; hasActions?: boolean; children: string }) {
  return (
    <span className={`flex max-w-full items-center gap-2 ${props.hasActions ? "pr-12" : ""}`}>
      <Tile>{props.icon}</Tile>
      <span className="line-clamp-2 whitespace-normal">{props.children}</span>
    </span>
  );
}

/**
 * `auto-fill` keeps empty columns, so a few cards stay at column width instead of stretching over
 * the whole row.
 */
function CardGrid({ children }: { children: ReactNode }) {
  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(var(--container-sm),1fr))] gap-2 pt-4">
      {children}
    </div>
  );
}

/**
 * Uses the grid of the real cards, so that these appear where the placeholders stood.
 */
function LoadingCards() {
  return (
    <CardGrid>
      {[1, 2, 3, 4, 5].map((position) => (
        <Card key={position} className="flex flex-col gap-4 px-3 py-4">
          <Skeleton className="h-4 w-2/3" />
          <Skeleton className="w-1/3" />
        </Card>
      ))}
    </CardGrid>
  );
}
