/*
 * Gives the card of a custom theme its edit and delete buttons with their dialogs. Editing opens a
 * dialog that saves by itself, while deletion runs through a mutation here, whose pending state is
 * passed to the delete dialog.
 */
import { Pencil } from "lucide-react";
import { useState } from "react";
import type { CustomThemeRecord } from "#bridge/contracts/template.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { DeleteItemDialog } from "#ui/kit/delete-item-dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useDeleteCustomTheme } from "#ui/base/data/use-themes.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ThemeEditorDialog } from "./theme-editor-dialog.tsx";

export function ThemeCardActions({ theme }: { theme: CustomThemeRecord }) {
  const { t } = useTranslator("home");
  const deletion = useDeleteCustomTheme();
  const [isEditing, setEditing] = useState(false);
  // Passed along with the `mutate` call, so it handles failures of this card's deletion. An error
  // with an empty message would leave the toast without a reason, hence the general text after
  // `||`.
  const onError = (error: Error) =>
    showError(
      t("library.themes.deletionFailed", {
        error: errorMessage(error) || t("library.themes.unknownError"),
      }),
    );
  return (
    <>
      <IconButton size="sm" label={t("library.themes.editTheme")} onClick={() => setEditing(true)}>
        <Pencil />
      </IconButton>
      <ThemeEditorDialog open={isEditing} onOpenChange={setEditing} theme={theme} />
      <DeleteItemDialog
        itemName={theme.name}
        itemType={t("library.theme")}
        isDeleting={deletion.isPending}
        onDelete={() => deletion.mutate({ id: theme.id }, { onError })}
      />
    </>
  );
}
