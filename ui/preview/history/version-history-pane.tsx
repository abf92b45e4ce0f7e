/*
 * Lists an app's versions with a search and a favorites filter, and guards the way to viewing one.
 * A click on a row passes through `selectVersion`, which checks the capability and the running
 * chats, then looks for uncommitted files afresh. With none it sends SELECT_VERSION; otherwise it
 * parks the id, which opens the dialog about unsaved work, and the version is shown once that work
 * is cleared. Closing the pane or starting a restore resets the search, so a late answer changes
 * nothing.
 */
import { useMutation } from "@tanstack/react-query";
import { History, Star, X } from "lucide-react";
import { useMemo, useState } from "react";
import { Virtuoso } from "react-virtuoso";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { SearchField } from "#ui/kit/search-field.tsx";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { originBranchOf } from "#ui/shared/versions/state.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useAppScreenshots } from "#ui/base/data/use-app-screenshots.ts";
import { useChats } from "#ui/base/data/use-chats.ts";
import { useUncommittedFiles } from "#ui/base/data/use-repository-status.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { filterVersions, type VersionEntry } from "./entries.ts";
import { KeptBranches } from "./kept-branches.tsx";
import { UnsavedWorkDialog } from "./unsaved-work-dialog.tsx";
import { useHistory } from "./use-history.ts";
import { VersionHistoryRow } from "./version-history-row.tsx";

/** Every version of an app, to look at, mark and restore. Its state is that of one app: key it. */
export function VersionHistoryPane({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const preview = useVersionPreview(appId);
  const { chats } = useChats(appId);
  const streams = useChatStreamManager();
  // The entries arrive with typed notes and clicked favorites already laid over the loaded list,
  // so filter and rows see edits at once.
  const { entries, loading, error, refreshVersions, actions } = useHistory(
    appId,
    originBranchOf(preview.state),
  );
  const { uncommittedFiles, refetchUncommittedFiles } = useUncommittedFiles(appId);
  /** The version that waits until the user has said what becomes of his newer work. */
  const [waitingId, setWaitingId] = useState<string | null>(null);
  const [search, setSearch] = useState("");
  const [favoritesOnly, setFavoritesOnly] = useState(false);
  // Blanks alone count as no query. Filter, highlighting and empty text all use this trimmed form.
  const query = search.trim();
  const found = useMemo(
    () => filterVersions(entries, { query, favoritesOnly }),
    [entries, query, favoritesOnly],
  );
  const screenshots = useAppScreenshots(appId);

  // Each path to a version ends here: during a stream, after a search without files, or when the
  // dialog has cleared them.
  const show = (versionId: string) => preview.send({ type: "SELECT_VERSION", versionId });
  // An editor may have saved a file a moment ago. Closing the history or a restore ends the choice.
  const newerWorkSearch = useMutation({ mutationFn: () => refetchUncommittedFiles() });
  const selectVersion = (versionId: string) => {
    // Stops before the search, so a click that can't lead to a version doesn't open the dialog
    // either.
    if (!preview.projection.capabilities.canSelectVersion) return;
    // One streaming chat of the app is enough to skip the search.
    if (chats.some(({ id }) => streams.peek(id) && streams.getIsStreaming(id))) {
      // The host refuses it now, so the newer work must not be given up for it.
      show(versionId);
      return;
    }
    // The callback belongs to this call, not to the hook: TanStack Query drops it on `reset` and
    // when a newer `mutate` starts. Of two quick clicks on different rows, just the second
    // selects.
    newerWorkSearch.mutate(undefined, {
      onSuccess({ data: newerWork }) {
        // Three files park the version and open the dialog; an empty list shows it at once.
        if (newerWork?.length) setWaitingId(versionId);
        else show(versionId);
      },
    });
  };

  // The screenshot is matched by commit hash. Without a match the row gets undefined and shows the
  // start of the hash in its place.
  const renderRow = (_: number, version: VersionEntry) => (
    <VersionHistoryRow
      appId={appId}
      version={version}
      thumbnail={screenshots.find(({ commitHash }) => commitHash === version.oid)?.url}
      query={query}
      preview={preview}
      actions={actions}
      onSelect={selectVersion}
      onRestore={() => newerWorkSearch.reset()}
    />
  );

  let emptyText =
    favoritesOnly && !query
      ? t("preview.history.noFavoriteVersions")
      : t("preview.history.noMatchingVersions");
  // Comes last to override both texts above: without any versions, neither the search nor the
  // filter is the reason for the empty list.
  if (entries.length === 0) emptyText = t("chat:noVersionsAvailable");

  return (
    <section aria-label={t("chat:versionHistory")} className="flex min-h-0 flex-1 flex-col">
      <header className="flex flex-col gap-2 border-b py-2 pr-2 pl-3">
        <div className="flex items-center justify-between">
          <h2 className="text-title">{t("chat:versionHistory")}</h2>
          <IconButton
            label={t("chat:closeVersionPane")}
            onClick={() => {
              // Otherwise the answer of a running search could still select a version or open the
              // dialog after the closing.
              newerWorkSearch.reset();
              preview.send({ type: "CLOSE" });
            }}
          >
            <X />
          </IconButton>
        </div>
        <div className="flex items-center gap-1">
          <SearchField
            value={search}
            onValueChange={setSearch}
            placeholder={t("preview.history.searchVersions")}
            aria-label={t("preview.history.searchVersions2")}
            clearLabel={t("preview.history.clearSearch")}
            className="min-w-0 flex-1"
          />
          <IconButton
            variant="tool"
            label={
              favoritesOnly
                ? t("preview.history.showAllVersions")
                : t("preview.history.showFavoriteVersionsOnly")
            }
            pressed={favoritesOnly}
            onClick={() => setFavoritesOnly(!favoritesOnly)}
          >
            <Star />
          </IconButton>
        </div>
      </header>
      <KeptBranches appId={appId} preview={preview} />
      <UnsavedWorkDialog
        appId={appId}
        isOpen={waitingId !== null}
        files={uncommittedFiles}
        onClose={() => setWaitingId(null)}
        onCleared={() => {
          // Changes the state for the next render only; `waitingId` in this closure still names
          // the version for the next line.
          setWaitingId(null);
          if (waitingId) show(waitingId);
        }}
      />
      {entries.length === 0 && error ? (
        <LoadFailure
          title={t("preview.history.errorLoadingVersions")}
          error={error}
          onRetry={refreshVersions}
          className="m-3"
        />
      ) : found.length === 0 ? (
        !loading && <EmptyState icon={<History />} title={emptyText} />
      ) : (
        <Virtuoso
          className="min-h-0 flex-1"
          data={found}
          computeItemKey={(_, { oid }) => oid}
          defaultItemHeight={96}
          increaseViewportBy={400}
          itemContent={renderRow}
        />
      )}
    </section>
  );
}
