/*
 * Lists the models of one provider and lets the user select, add, edit and delete them. The
 * section holds all the state: the selected name, and two `useEditDialog` instances for the model
 * being edited and the one waiting for a confirmation. The cards hold none and only report clicks,
 * which open one of the dialogs or move the selection. The requests themselves start in the
 * dialogs.
 */
import { Pencil, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import type { LanguageModel } from "#bridge/contracts/language-model.ts";
import { isCustomProviderId } from "#bridge/shared/models/providers.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { PageSection } from "#ui/kit/page.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useEditDialog } from "../use-edit-dialog.ts";
import { CustomModelDialog } from "./custom-model-dialog.tsx";
import { useDeleteCustomModel, useProviderModels } from "./use-provider-models.ts";

export function ProviderModelsSection({ providerId }: { providerId: string }) {
  const { t } = useTranslator("settings");
  // `models` is undefined until the first answer, so the text about having no models appears only
  // for an answer that is really empty, not while loading or after a failed first load. If a later
  // refetch fails, the error stands above the models already known.
  const { data: models, isLoading, error } = useProviderModels(providerId);
  // `show()` without a model opens the dialog for adding, `show(model)` for editing. `editor.key`
  // is the dialog's React key: when it changes, the form is mounted anew and takes its starting
  // values from the current item.
  const editor = useEditDialog<LanguageModel>();
  const confirmation = useEditDialog<LanguageModel>();
  // One mutation serves the whole list, so while it runs the delete buttons of all custom models
  // are disabled, not just that of the model being deleted.
  const deletion = useDeleteCustomModel(providerId);
  // At most one name is held. A click on the selected card clears it and a click on another
  // replaces it: `a` then `a` ends at null, `a` then `b` at `b`.
  const [selectedName, setSelectedName] = useState<string | null>(null);
  // The question names the model, so the confirmation is rendered only when there is one. Whether
  // it is visible is a separate matter, set by `confirmation.open`.
  const doomed = confirmation.item;

  return (
    <PageSection
      title={t("models.models")}
      description={t("models.manageSpecificModelsAvailable")}
      className="mt-4"
      actions={
        providerId !== "auto" && (
          <Button onClick={() => editor.show()}>
            <Plus />
            {t("models.addCustomModel")}
          </Button>
        )
      }
    >
      {isLoading &&
        [1, 2].map((position) => <Skeleton key={position} className="mt-2 h-setting" />)}
      {error && (
        <Banner variant="danger" title={t("models.errorLoadingModels")} className="mt-3">
          {error.message}
        </Banner>
      )}
      {models?.length === 0 && (
        <p className="py-3 text-2">
          {t(
            isCustomProviderId(providerId)
              ? "models.noCustomModelsAddOne"
              : "models.noCustomModelsBeen",
          )}
        </p>
      )}
      <ul>
        {models?.map((model) => (
          <ModelCard
            key={model.id ?? model.apiName}
            model={model}
            isSelected={model.apiName === selectedName}
            isDeleting={deletion.isPending}
            onSelect={() => setSelectedName(model.apiName === selectedName ? null : model.apiName)}
            onEdit={() => editor.show(model)}
            onDelete={() => confirmation.show(model)}
          />
        ))}
      </ul>
      <CustomModelDialog
        key={editor.key}
        open={editor.open}
        onOpenChange={editor.onOpenChange}
        providerId={providerId}
        model={editor.item}
      />
      {doomed && (
        <ConfirmDialog
          isOpen={confirmation.open}
          title={t("models.sureWantDeleteModel")}
          message={t("models.actionCannotUndonePermanently", {
            displayName: doomed.displayName,
            apiName: doomed.apiName,
          })}
          confirmText={deletion.isPending ? t("common:deleting") : t("models.yesDelete")}
          onConfirm={() => {
            // The model is passed as an argument, so closing the confirmation right after can't
            // change what is deleted. The dialog doesn't wait for the result.
            deletion.mutate(doomed);
            confirmation.onOpenChange(false);
          }}
          onCancel={() => confirmation.onOpenChange(false)}
        />
      )}
    </PageSection>
  );
}

/**
 * The callbacks take no arguments because the section has already bound each of them to its model.
 */
interface ModelCardProps {
  model: LanguageModel;
  isSelected: boolean;
  /**
   * True while any model of the list is being deleted.
   */
  isDeleting: boolean;
  onSelect: () => void;
  onEdit: () => void;
  onDelete: () => void;
}

/**
 * The texts form one toggle button, with the edit and delete buttons beside it and not inside,
 * since HTML forbids a button within a button. This also keeps a click on them from changing the
 * selection.
 */
function ModelCard({ model, isSelected, isDeleting, onSelect, onEdit, onDelete }: ModelCardProps) {
  const { t } = useTranslator("settings");
  // The two counts are tested with a ternary, because `0 && …` would print a bare 0 in the card.
  const { displayName, apiName, description, contextWindow, maxOutputTokens, tag } = model;
  // Only custom models can be edited or deleted. A double click edits as well; its two single
  // clicks come first and toggle the selection twice, which leaves it as it was.
  const isCustom = model.type === "custom";
  return (
    <li
      className={cn(
        "flex items-center gap-1 border-b",
        isSelected && "-mx-2 index-mark bg-select px-2",
      )}
    >
      <button
        type="button"
        aria-pressed={isSelected}
        className="flex min-h-setting min-w-0 flex-1 flex-wrap items-center gap-x-6 py-2 text-left"
        onClick={onSelect}
        onDoubleClick={isCustom ? onEdit : undefined}
      >
        <span className="min-w-sm flex-1">
          <span className="flex flex-wrap items-center gap-x-2">
            <span className="font-medium wrap-anywhere">{displayName}</span>
            <span className="font-mono text-micro wrap-anywhere text-2">{apiName}</span>
            <Badge variant="line">{isCustom ? t("common:custom") : t("common:builtIn")}</Badge>
            {tag && <Badge>{tag}</Badge>}
          </span>
          {description && <span className="line-clamp-2 text-small text-2">{description}</span>}
        </span>
        <span className="grid text-right text-small text-2">
          {contextWindow ? (
            <span>{t("models.contextTokens", { tokens: contextWindow })}</span>
          ) : null}
          {maxOutputTokens ? (
            <span>{t("models.maxOutputTokenCount", { tokens: maxOutputTokens })}</span>
          ) : null}
        </span>
      </button>
      {isCustom && (
        <>
          <IconButton size="sm" label={t("models.edit", { displayName })} onClick={onEdit}>
            <Pencil />
          </IconButton>
          <IconButton
            size="sm"
            label={t("models.delete", { displayName })}
            disabled={isDeleting}
            onClick={onDelete}
          >
            <Trash2 />
          </IconButton>
        </>
      )}
    </li>
  );
}
