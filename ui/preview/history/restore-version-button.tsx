/*
 * Asks the host what restoring a version would do to the data, then acts on the answer. A harmless
 * one sends RESTORE to the preview machine right away; any other is kept in state and opens a
 * dialog, whose confirmation sends the same event. The machine's state also supplies the tooltip
 * and busy look, and its capabilities enable both the button and the confirmation.
 */
import { useMutation } from "@tanstack/react-query";
import { RotateCcw } from "lucide-react";
import { useState } from "react";
import { type DataReturn, isHarmless } from "#bridge/shared/data-return.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { DataReturnNotes } from "#ui/shared/versions/data-return-notes.tsx";
import { originBranchOf } from "#ui/shared/versions/state.ts";
import type { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface RestoreVersionButtonProps {
  appId: number;
  versionId: string;
  preview: ReturnType<typeof useVersionPreview>;
  /** Comes with the click, before any question. */
  onRestore: () => void;
}

/** Restores a version, and asks first where that costs data or leaves them behind. */
export function RestoreVersionButton({
  appId,
  versionId,
  preview,
  onRestore,
}: RestoreVersionButtonProps) {
  const { t } = useTranslator("home");
  const { state, send, projection } = preview;
  // Both the content of the dialog and what keeps it open: null means that there is no question.
  const [asked, setAsked] = useState<DataReturn | null>(null);
  const [leavesData, setLeavesData] = useState(false);
  // The answer's `lost` travels with the event as `toldLoss`, on the direct path as well as after
  // a confirmation.
  const restore = ({ lost: toldLoss }: DataReturn) =>
    send({ type: "RESTORE", appId, versionId, leavesData, toldLoss });
  // Asked anew with each click, because the answer depends on the data at that moment. If the
  // request fails, `onSuccess` doesn't run, so nothing is restored and no dialog opens.
  const { mutate: restoreOrAsk, isPending } = useMutation({
    mutationFn: () =>
      ipcClient.version.describeRestoredData({
        appId,
        to: { versionId },
        branch: originBranchOf(state),
      }),
    meta: { showErrorToast: true },
    onSuccess: (data) => (isHarmless(data) ? restore(data) : setAsked(data)),
  });
  const isRestoring = state.type === "restoring";
  const label = t("chat:restoreToVersion");
  // States without an entry fall back to the plain label.
  const hints: Partial<Record<typeof state.type, string>> = {
    restoring: t("chat:restoringToVersion"),
    "checking-out": t("preview.history.preparingVersionPreview"),
    "resolving-origin": t("preview.history.preparingVersionPreview"),
  };
  return (
    <>
      <Tooltip text={hints[state.type] ?? label}>
        <Button
          variant="ink"
          size="sm"
          aria-label={isRestoring ? hints.restoring : label}
          busy={isRestoring || isPending}
          disabled={!projection.capabilities.canRestore}
          onClick={onFirstClick(() => {
            // Must come before the request: the pane drops its running search for newer work here,
            // whose late answer could select a version in the middle of the restore.
            onRestore();
            restoreOrAsk();
          })}
        >
          {!isRestoring && !isPending && <RotateCcw />}
          {isRestoring ? t("preview.history.restoring") : t("preview.history.restore")}
        </Button>
      </Tooltip>
      {asked && (
        <ConfirmDialog
          isOpen
          title={label}
          message={t("chat:dataReturn.question")}
          confirmText={t("preview.history.restore")}
          confirmDisabled={!projection.capabilities.canRestore}
          onCancel={() => setAsked(null)}
          onConfirm={() => {
            // Closes the dialog first; `asked` keeps its value in this closure, so the next line
            // still has the answer.
            setAsked(null);
            restore(asked);
          }}
        >
          <DataReturnNotes data={asked} isDataLeft={leavesData} onLeaveData={setLeavesData} />
        </ConfirmDialog>
      )}
    </>
  );
}
