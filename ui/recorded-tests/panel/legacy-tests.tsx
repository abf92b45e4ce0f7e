/*
 * Finds test files left in the older folder, offers to move them and reports how the move went.
 * The banner asks the host for such files and opens a dialog in which the user picks among them;
 * the chosen names go to the host in one request. Files whose target already exists are listed but
 * can't be picked. After the request the queries it affects are invalidated, so the banner is fed
 * with the files that are still left.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { useAtom } from "jotai";
import { X } from "lucide-react";
import { useState } from "react";
import type { LegacyTestFile } from "#bridge/contracts/tests.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { dismissedLegacyTestOffersAtom } from "../run-state/atoms.ts";

/** Offers to move the Playwright specs that are still in the folder of the older layout. */
export function LegacyTestsBanner({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  // Holds the ids of all apps whose offer was dismissed. As it is an atom, the choice outlasts
  // this banner's unmounting.
  const [dismissed, setDismissed] = useAtom(dismissedLegacyTestOffersAtom);
  const [isOpen, setOpen] = useState(false);
  const { data } = useQuery({
    queryKey: queryKeys.tests.legacy({ appId }),
    queryFn: () => ipcClient.tests.detectLegacyTests({ appId }),
    enabled: !dismissed.has(appId),
  });
  // The dismissal is checked again, because a disabled query still returns the data it already
  // has. No data yet and an empty list also show nothing.
  if (dismissed.has(appId) || !data?.files.length) return null;

  const actions = (
    <span className="flex gap-1">
      <Button size="sm" onClick={() => setOpen(true)}>
        {t("tests.panel.reviewMove")}
      </Button>
      <IconButton
        size="sm"
        label={t("tests.panel.dismissTestMigrationOffer")}
        onClick={() => setDismissed(withMember(dismissed, appId))}
      >
        <X />
      </IconButton>
    </span>
  );
  return (
    <Banner action={actions}>
      {t("tests.panel.legacyTests", { count: data.files.length })}
      {isOpen && (
        <MigrationDialog appId={appId} files={data.files} onClose={() => setOpen(false)} />
      )}
    </Banner>
  );
}

interface MigrationDialogProps {
  appId: number;
  /**
   * Includes files whose target exists, so that the user sees why they stay behind.
   */
  files: LegacyTestFile[];
  onClose(): void;
}

function MigrationDialog({ appId, files, onClose }: MigrationDialogProps) {
  const { t } = useTranslator("home");
  // A file that already has a counterpart in the new place is left out of the preselection, of
  // "select all" and of the counts.
  const eligible = files.filter(({ targetExists }) => !targetExists).map(({ file }) => file);
  // Everything that can move is selected at first. The set is read just when the dialog mounts,
  // which happens anew each time it is opened.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set(eligible));
  // While the move is pending the dialog ignores attempts to close it, and its boxes and buttons
  // are disabled. It closes itself when the request succeeds.
  const { mutate, isPending } = useMigrateLegacyTests(appId);
  // Comparing sizes is enough, because the selection starts from the eligible files and rows with
  // an existing target are disabled. It decides whether the button clears the selection or fills
  // it.
  const isAllSelected = selected.size === eligible.length;

  return (
    <Dialog
      open
      onOpenChange={() => isPending || onClose()}
      title={t("tests.panel.moveEndEndTests")}
      description={t("tests.panel.morvintStudioNowKeeps")}
      footer={
        <>
          <Button disabled={isPending} onClick={onClose}>
            {t("common:cancel")}
          </Button>
          <Button
            variant="ink"
            busy={isPending}
            disabled={selected.size === 0}
            onClick={() => mutate([...selected], { onSuccess: onClose })}
          >
            {isPending
              ? t("tests.panel.moving")
              : t("tests.panel.moveTests", { count: selected.size })}
          </Button>
        </>
      }
    >
      {eligible.length > 0 && (
        <div className="flex items-center justify-between text-small text-2">
          {t("tests.panel.ofSelected", { selected: selected.size, all: eligible.length })}
          <Button
            size="sm"
            variant="ghost"
            disabled={isPending}
            onClick={() => setSelected(new Set(isAllSelected ? [] : eligible))}
          >
            {isAllSelected ? t("common:clearAll") : t("common:selectAll")}
          </Button>
        </div>
      )}
      <div className="flex max-h-md flex-col gap-2 overflow-y-auto">
        {files.map(({ file, targetExists }) => (
          <Checkbox
            key={file}
            label={file}
            description={targetExists ? t("tests.panel.alreadyInE2eTests") : undefined}
            checked={selected.has(file)}
            disabled={targetExists || isPending}
            onCheckedChange={(isOn) =>
              setSelected((isOn ? withMember : withoutMember)(selected, file))
            }
          />
        ))}
      </div>
    </Dialog>
  );
}

/**
 * Reports the outcome by itself, so the dialog adds nothing but closing, which runs after the
 * onSuccess given here.
 */
function useMigrateLegacyTests(appId: number) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (files: string[]) => ipcClient.tests.migrateLegacyTests({ appId, files }),
    // The request succeeds as a whole even if single files couldn't be moved, so one reply can
    // lead to a success toast and two error toasts.
    onSuccess({ results, movedSupportFiles: moved, skippedSupportFiles: skipped }) {
      // Keeps just the failed files, each with its reason. With three results of which one failed,
      // failures has one entry and movedCount is 2.
      const failures = results.flatMap(({ ok, file, error }) => (ok ? [] : `${file} (${error})`));
      const movedCount = results.length - failures.length;
      // False when no support files were moved.
      const support =
        moved.length > 0 && t("tests.panel.movedSupportFiles", { count: moved.length });
      // A false support becomes an empty array, which flat removes, so the joined text has no
      // trailing space. Moved support files are mentioned only along with at least one moved test.
      if (movedCount > 0)
        showSuccess(
          [t("tests.panel.moved", { count: movedCount }), support || []].flat().join(" "),
        );
      // All failures share one toast, with their reasons joined by semicolons.
      if (failures.length > 0) {
        const reasons = failures.join("; ");
        showError(t("tests.panel.moveFailed", { count: failures.length, reasons }));
      }
      // Support files that stayed behind are reported apart from failed tests, by name, because
      // the user may have to deal with them himself.
      if (skipped.length > 0) {
        showError(t("tests.panel.leftFiles", { count: skipped.length, files: skipped.join(", ") }));
      }
      const { tests, uncommittedFiles } = queryKeys;
      // Each entry is a function that builds the query key for an app, so other apps' queries
      // aren't touched. Without the legacy key the banner would go on offering files that have
      // already moved.
      for (const keyOf of [tests.list, tests.legacy, uncommittedFiles.byApp])
        void queryClient.invalidateQueries({ queryKey: keyOf({ appId }) });
    },
    // Reached when the request itself fails. The dialog then stays open with its selection, and
    // the user can try again.
    onError: (error) => showError(error),
  });
}
