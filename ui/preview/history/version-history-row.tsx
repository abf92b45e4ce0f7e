/*
 * Draws one version as a row: picture or short hash, number, age, message, note and, once
 * selected, the restore button. A click beside the controls selects the version through
 * `onSelect`, while note and favorite edits go to the shared `actions` and come back as a changed
 * `version`. Apart from whether an empty note field has been opened, the row's components keep no
 * edits of their own. Small helpers mark the search match and tell the age of a database snapshot.
 */
import { Database, Star } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { findAnyCase } from "#bridge/shared/any-case.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useLoadablePicture } from "#ui/shared/media/use-loadable-picture.ts";
import { selectViewedVersionId } from "#ui/shared/versions/state.ts";
import type { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { Age } from "#ui/shared/age.tsx";
import { useNow } from "#ui/base/hooks/use-now.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { VersionEntry } from "./entries.ts";
import { RestoreVersionButton } from "./restore-version-button.tsx";
import type { HistoryActions } from "./use-history.ts";

interface RowProps {
  appId: number;
  /**
   * Already carries the user's edits that `useHistory` lays over the loaded version, so it can be
   * ahead of the saved one.
   */
  version: VersionEntry;
  thumbnail: string | undefined;
  /**
   * Trimmed by the pane; when empty, nothing is highlighted.
   */
  query: string;
  preview: ReturnType<typeof useVersionPreview>;
  actions: HistoryActions;
  onSelect: (versionId: string) => void;
  /**
   * Lets the pane drop its search for newer work before the restore begins.
   */
  onRestore: () => void;
}

export function VersionHistoryRow({
  appId,
  version,
  thumbnail,
  query,
  preview,
  actions,
  onSelect,
  onRestore,
}: RowProps) {
  const { t } = useTranslator("home");
  const { oid, number, message, isFavorite, dbTimestamp } = version;
  const { state } = preview;
  // Without a `src` the row shows the first four characters of the hash, such as "3fa9" for
  // "3fa9c1d".
  const picture = useLoadablePicture(thumbnail);
  const isSelected = selectViewedVersionId(state) === oid;
  // A version counts as selected while its checkout still runs. In that time its row shows a
  // spinner in place of the age.
  const isLoading = isSelected && state.type === "checking-out";
  // Shared by the title button and the row. The row ignores clicks on buttons, so a click on the
  // title selects once, not twice.
  const select = () => onSelect(oid);
  // React hands events up its component tree, even out of a portal whose elements lie elsewhere in
  // the DOM; `contains` goes by the DOM and so tells the two apart.
  const selectUnlessOnControl = ({ target, currentTarget }: MouseEvent) => {
    // Clicks in a dialog of the row arrive here, too.
    const isInRow = target instanceof Element && currentTarget.contains(target);
    // `closest` is needed because a click on a button often lands on the icon inside it. Text
    // areas are left out so that writing a note doesn't switch the version.
    if (isInRow && !target.closest("button, textarea")) select();
  };

  return (
    // The keyboard selects by the title.
    <div
      data-testid={`version-row-${number}`}
      className={cn(
        "flex cursor-pointer gap-3 border-b px-3 py-2",
        isSelected ? "index-mark bg-select" : "hover:bg-hover",
        isLoading && "cursor-not-allowed opacity-72",
      )}
      onClick={selectUnlessOnControl}
    >
      <span className="mt-0.5 flex aspect-8/5 w-[64px] shrink-0 items-center justify-center self-start overflow-hidden rounded-1 border bg-sunken font-mono text-code text-3 @max-md:hidden">
        {picture.src ? (
          <img {...picture} alt="" loading="lazy" className="size-full object-cover object-top" />
        ) : (
          oid.slice(0, 4)
        )}
      </span>
      <div data-testid="version-list-item" className="flex min-w-0 flex-1 flex-col gap-0.5">
        <div className="flex items-center gap-1">
          <IconButton
            size="sm"
            label={
              isFavorite
                ? t("preview.history.removeVersionFromFavorites")
                : t("preview.history.favoriteVersion")
            }
            aria-label={
              isFavorite
                ? t("preview.history.removeVersionFromFavorites2", { number })
                : t("preview.history.favoriteVersion2", { number })
            }
            data-testid={`version-favorite-button-${number}`}
            className="-ml-1.5"
            onClick={() => actions.toggleFavorite(version)}
          >
            <Star className={cn(isFavorite && "fill-accent text-accent")} />
          </IconButton>
          <button
            type="button"
            aria-current={isSelected}
            className="truncate font-medium"
            onClick={select}
          >
            {richText(t("preview.history.versionNumber"), {
              number: <HighlightedMatch text={String(number)} query={query} />,
            })}{" "}
            <span className="font-mono text-code font-normal text-2 @max-md:hidden">
              (<HighlightedMatch text={oid.slice(0, 7)} query={query} />)
            </span>
          </button>
          {dbTimestamp && <DatabaseBadge timestamp={dbTimestamp} />}
          <span className="ml-auto flex shrink-0 items-center gap-1 pl-1 text-micro text-2">
            {isLoading && <Spinner />}
            {isLoading ? t("common:loading") : <Age of={new Date(version.timestamp * 1000)} />}
          </span>
        </div>
        <p className="own-direction line-clamp-3 text-small wrap-anywhere whitespace-pre-line text-2">
          <HighlightedMatch text={message.trim().replaceAll(/\n+/g, "\n")} query={query} />
        </p>
        <div className="flex items-end justify-between gap-2">
          <VersionNote version={version} actions={actions} />
          {isSelected && (
            <RestoreVersionButton
              appId={appId}
              versionId={oid}
              preview={preview}
              onRestore={onRestore}
            />
          )}
        </div>
      </div>
    </div>
  );
}

function HighlightedMatch({ text, query }: { text: string; query: string }) {
  // Without a query the search is skipped, and the text is returned plain, as it is without a
  // match.
  const found = query ? findAnyCase(text, query) : undefined;
  if (!found) return text;
  // Offsets into `text`, with `end` exclusive: for "fix login" and the range 4 to 9, the mark
  // holds "login" and "fix " stands before it.
  const { start, end } = found;
  return (
    <>
      {text.slice(0, start)}
      <mark className="rounded-1 bg-warn-line text-1">{text.slice(start, end)}</mark>
      {text.slice(end)}
    </>
  );
}

/**
 * One day, or 86,400,000 ms. Past it the badge stays but turns plain, and its tooltip warns
 * instead of giving the time.
 */
const snapshotLifetimeMs = 24 * 60 * 60 * 1000;

function DatabaseBadge({ timestamp }: { timestamp: string }) {
  const { t } = useTranslator("home");
  // Compares milliseconds: 23 hours are 82,800,000 and still within the limit, 25 hours are
  // 90,000,000 and beyond it. Exactly 24 hours don't count as old.
  const isOld = useNow() - Date.parse(timestamp) > snapshotLifetimeMs;
  return (
    <Tooltip
      text={
        isOld
          ? t("preview.history.dbSnapshotMayExpired")
          : t("preview.history.databaseSnapshotAvailableAt", { timestamp })
      }
    >
      <Badge variant={isOld ? "plain" : "ask"}>
        <Database />
        {t("chat:dbSnapshot")}
      </Badge>
    </Tooltip>
  );
}

/**
 * The same function for each render, so React calls it when the field mounts and not after each
 * keystroke. On unmount it gets null, which is skipped.
 */
const focus = (field: HTMLElement | null) => field?.focus();

/**
 * Shows a button as long as there is no note, then the field. The text isn't kept here: each
 * change goes through `changeNote` and returns in `version.note`.
 */
function VersionNote({ version, actions }: Pick<RowProps, "version" | "actions">) {
  const { t } = useTranslator("home");
  // Remembers the click, because the note stays null until something is typed. It also limits the
  // focus to a field that the user has just opened; one that mounts with a note while scrolling
  // doesn't take it.
  const [isAdded, setAdded] = useState(false);
  // Only null brings the button back. A note emptied by typing is an empty text, so its field
  // stays open under the cursor.
  if (!isAdded && version.note === null) {
    return (
      <Button
        variant="ghost"
        size="sm"
        aria-label={t("preview.history.addNoteVersion", { number: version.number })}
        className="-ml-2"
        onClick={() => setAdded(true)}
      >
        {t("preview.history.addNote")}
      </Button>
    );
  }
  // Leaving the field sends a waiting text at once rather than after the 600 ms; if nothing is
  // unsent, the flush does nothing.
  return (
    <TextArea
      ref={isAdded ? focus : undefined}
      rows={1}
      maxLength={10_000}
      value={version.note ?? ""}
      placeholder={t("preview.history.addNote2")}
      aria-label={t("preview.history.noteVersion", { number: version.number })}
      className="mt-0.5 max-h-thumb-lg min-w-0 flex-1 text-small"
      onChange={({ target }) => actions.changeNote(version, target.value)}
      onBlur={() => actions.notes.flush(version.oid)}
    />
  );
}
