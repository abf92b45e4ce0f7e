/*
 * Edits the security rules file of an app in a dialog. The text comes from a query that runs only
 * while the dialog is open, and changes are held apart from it in an atom until they are saved or
 * cancelled. Saving sends the new text with a hash of the text that the edit began from. A file
 * that does not exist is treated as empty and can be created, while other read errors block
 * saving.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { useAtom } from "jotai";
import { useState } from "react";
import { appFieldName } from "#bridge/contracts/chat.ts";
import { ErrorKind, errorMessage, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { sha256Hex } from "#bridge/shared/sha256.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { appFileContentQuery } from "#ui/base/data/use-app-file-content.ts";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { showError, showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

const filePath = "SECURITY_RULES.md";
const placeholder = phrase("home:preview.securityReview.describeRelevantSecurityContext", {
  filePath,
});

interface SecurityRulesDialogProps {
  appId: number;
  open: boolean;
  onOpenChange(open: boolean): void;
}

/** Edits the project file that every security review reads. */
export function SecurityRulesDialog({ appId, open, onOpenChange }: SecurityRulesDialogProps) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  // The same query definition gives the key for writing the saved text back to the cache.
  const query = appFileContentQuery(appId, filePath);
  const file = useQuery({ ...query, enabled: open });
  // The useState initializer makes the atom once per mount; a new atom on each render would lose
  // what was typed.
  const [editedAtom] = useState(() =>
    begunFieldAtom<{ content: string; original: string }>(appFieldName("security-rules", appId)),
  );
  // Undefined means that nothing was edited, and then the text area follows the file.
  const [edited, setEdited] = useAtom(editedAtom);
  // Saving over a file that is there but could not be read would lose it.
  const isMissing = isVelkrinStudioError(file.error) && file.error.kind === ErrorKind.NotFound;
  const readError = isMissing ? null : file.error;
  // The cache keeps the text of a file that has been removed since.
  const saved = isMissing ? "" : (file.data ?? "");
  // The original stays that of the first keystroke, even if the query brings a newer text during
  // the edit. Otherwise the hash would describe a text that the user did not start from.
  const { content, original } = edited ?? { content: saved, original: saved };

  const save = useMutation({
    mutationFn: async () => {
      // Null tells that no file was there; a hash of an empty string would claim an empty file
      // instead.
      const seen = isMissing ? null : await sha256Hex(original);
      return ipcClient.app.editAppFile({ appId, filePath, content, seen });
    },
    onSuccess({ warning }) {
      if (warning) showWarning(warning);
      else showSuccess(t("preview.securityReview.securityRulesSaved"));
      // Before the draft is cleared, since the text area then falls back to the cached text and
      // would briefly show the old one. Setting data also ends the query's error state, so a file
      // just created no longer counts as missing.
      queryClient.setQueryData(query.queryKey, content);
      setEdited(undefined);
      onOpenChange(false);
    },
    // The draft and the dialog stay as they are, so the user can try again without typing anew.
    onError: (error) =>
      showError(
        t("preview.securityReview.failedSaveSecurityRules", { error: errorMessage(error) }),
      ),
  });

  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      size="lg"
      title={t("preview.security_panel.editSecurityRules")}
      description={
        <>
          {richText(t("preview.securityReview.whatRulesDo", { filePath }), {
            code: <code className="rounded-1 bg-select px-1 py-px text-code" />,
          })}
        </>
      }
      footer={
        <>
          <Button
            onClick={() => {
              // Only this button and a successful save discard the draft. Closing the dialog in
              // another way goes straight to onOpenChange and keeps it.
              setEdited(undefined);
              onOpenChange(false);
            }}
          >
            {t("common:cancel")}
          </Button>
          <Button
            variant="ink"
            busy={save.isPending}
            disabled={file.isFetching || readError !== null}
            onClick={() => save.mutate()}
          >
            {save.isPending ? t("common:saving") : t("common:save")}
          </Button>
        </>
      }
    >
      {readError ? (
        <Banner variant="danger">{readError.message}</Banner>
      ) : (
        <TextArea
          mono
          rows={12}
          aria-label={t("preview.securityReview.securityRules")}
          placeholder={t(placeholder)}
          className="max-h-[50vh]"
          value={content}
          onChange={(event) => setEdited({ content: event.target.value, original })}
        />
      )}
    </Dialog>
  );
}
