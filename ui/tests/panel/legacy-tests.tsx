/*
 * Finds Playwright tests left in tests/ and lets the user move them to e2e-tests/. A query
 * supplies the files to the banner, the banner opens a dialog to choose among them, and the dialog
 * hands the chosen paths to a mutation. When that succeeds, the queries behind the banner and the
 * test list are invalidated, so the offer shrinks or disappears by itself. Dismissals are kept per
 * app in a shared atom, outside these components.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { useAtom } from "jotai";
import { X } from "lucide-react";
import { useState } from "react";
import type { LegacyTestFile } from "#bridge/contracts/tests.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { dismissedLegacyTestOffersAtom } from "../run-state/atoms.ts";

/** Offers to move the Playwright specs that are still in the folder of the older layout. */
export function LegacyTestsBanner({ appId }: { appId: number }) {
  // A set of app ids, so dismissing the offer for one app leaves it in place for the others.
  const [dismissed, setDismissed] = useAtom(dismissedLegacyTestOffersAtom);
  // The dialog is mounted just while this is true, so reopening it starts with a fresh selection.
  const [isOpen, setOpen] = useState(false);
  const { data } = useQuery({
    queryKey: queryKeys.tests.legacy({ appId }),
    queryFn: () => ipcClient.tests.detectLegacyTests({ appId }),
    enabled: !dismissed.has(appId),
  });
  // Disabling the query stops its fetching but not the use of cached data, so the dismissal has to
  // be checked here too. The second test covers loading, a failed first load and an empty list.
  if (dismissed.has(appId) || !data?.files.length) return null;

  // Keeps the sentence right for a single file: "Move it to" against "Move them to".
  const them = data.files.length === 1 ? "it" : "them";
  const actions = (
    <span className="flex gap-1">
      <Button size="sm" onClick={() => setOpen(true)}>
        Review & move
      </Button>
      <IconButton
        size="sm"
        label="Dismiss test migration offer"
        onClick={() => setDismissed(withMember(dismissed, appId))}
      >
        <X />
      </IconButton>
    </span>
  );
  return (
    <Banner action={actions}>
      {countOf(data.files.length, "Playwright test")} still live in tests/. Move {them} to
      e2e-tests/ to keep {them} in this panel.
      {isOpen && (
        <MigrationDialog appId={appId} files={data.files} onClose={() => setOpen(false)} />
      )}
    </Banner>
  );
}

interface MigrationDialogProps {
  appId: number;
  /**
   * Includes the files that can't be moved, which the dialog lists as disabled with the reason.
   */
  files: LegacyTestFile[];
  onClose(): void;
}

/**
 * The selection lives here and goes out as an array of paths on Move. Closing follows from success
 * alone, so after a failed call the dialog and its selection are still there for another try.
 */
function MigrationDialog({ appId, files, onClose }: MigrationDialogProps) {
  // A file whose target already exists is left out, so neither the initial selection nor "Select
  // all" can pick it.
  const eligible = files.filter(({ targetExists }) => !targetExists).map(({ file }) => file);
  // The initial value counts for the first render alone; a later change of the list does not alter
  // what is selected.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set(eligible));
  const { mutate, isPending } = useMigrateLegacyTests(appId);
  // Comparing sizes is enough while the list stays the same, since the boxes of other files are
  // disabled. Of three files with one already in e2e-tests/, two are eligible, so two ticks mean
  // all and the button reads "Clear all".
  const isAllSelected = selected.size === eligible.length;

  // A request to close is ignored while the move is pending, as are Cancel and the boxes, so the
  // dialog stays until the result is known.
  return (
    <Dialog
      open
      onOpenChange={() => isPending || onClose()}
      title="Move end-to-end tests to e2e-tests/"
      description="Morvint Studio now keeps Playwright end-to-end tests in e2e-tests/. Move the selected tests out of tests/ so they stay visible and runnable in this panel. Fixtures and helpers they import move along with them."
      footer={
        <>
          <Button disabled={isPending} onClick={onClose}>
            Cancel
          </Button>
          <Button
            variant="ink"
            busy={isPending}
            disabled={selected.size === 0}
            onClick={() => mutate([...selected], { onSuccess: onClose })}
          >
            {isPending ? "Moving..." : `Move ${countOf(selected.size, "test")}`}
          </Button>
        </>
      }
    >
      {eligible.length > 0 && (
        <div className="flex items-center justify-between text-small text-2">
          {selected.size} of {eligible.length} selected
          <Button
            size="sm"
            variant="ghost"
            disabled={isPending}
            onClick={() => setSelected(new Set(isAllSelected ? [] : eligible))}
          >
            {isAllSelected ? "Clear all" : "Select all"}
          </Button>
        </div>
      )}
      <div className="flex max-h-md flex-col gap-2 overflow-y-auto">
        {files.map(({ file, targetExists }) => (
          <Checkbox
            key={file}
            label={file}
            description={targetExists ? "already in e2e-tests/" : undefined}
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
 * Its own callbacks report the outcome and refresh the queries; the one that the dialog passes to
 * mutate runs after them and closes it.
 */
function useMigrateLegacyTests(appId: number) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (files: string[]) => ipcClient.tests.migrateLegacyTests({ appId, files }),
    // A successful call may still hold files that did not move, so successes, failures and
    // left-behind helpers get separate messages and can appear together.
    onSuccess({ results, movedSupportFiles: moved, skippedSupportFiles: skipped }) {
      // An empty array drops the moved files, leaving one text per failure. With three results and
      // one failure, the count below is 3 - 1 = 2.
      const failures = results.flatMap(({ ok, file, error }) => (ok ? [] : `${file} (${error})`));
      const movedCount = results.length - failures.length;
      // Begins with a space because it is attached directly to the path in the message, and is
      // empty when no helper moved.
      const support = moved.length > 0 ? ` (+${countOf(moved.length, "supporting file")})` : "";
      if (movedCount > 0)
        showSuccess(`Moved ${countOf(movedCount, "test")} to e2e-tests/${support}`);
      if (failures.length > 0)
        showError(`Couldn't move ${countOf(failures.length, "test")}: ${failures.join("; ")}`);
      if (skipped.length > 0) {
        showError(
          `Left ${countOf(skipped.length, "shared supporting file")} in tests/ (still used by tests you didn't move): ${skipped.join(", ")}`,
        );
      }
      // Refreshed after partial failures too, since some files may have moved. The refetches are
      // not awaited, so they don't hold the dialog open.
      const { tests, uncommittedFiles } = queryKeys;
      for (const keyOf of [tests.list, tests.legacy, uncommittedFiles.byApp])
        void queryClient.invalidateQueries({ queryKey: keyOf({ appId }) });
    },
    // Reached when the call as a whole fails; failures of single files come through the results
    // above.
    onError: (error) => showError(error),
  });
}
