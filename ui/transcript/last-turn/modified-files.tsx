/*
 * Lists the files changed by the last answer, under a bar that also holds the last turn's buttons.
 * The changes come from useVersionChanges, and LazyStack renders a FileChange row for them in
 * pages. Clicking a row sends the version and path to the version preview, then switches the
 * preview panel to code. Line counts are worked out inside the row, so their cost falls on rows
 * that are rendered.
 */
import { useStore } from "jotai";
import { memo, type ReactNode } from "react";
import type { VersionChange } from "#bridge/contracts/version.ts";
import { Card } from "#ui/kit/card.tsx";
import { LazyStack } from "#ui/kit/lazy-mount.tsx";
import { splitPathForDisplay } from "#ui/shared/file-names.ts";
import { ChangeLetter } from "#ui/shared/versions/change-letter.tsx";
import { countLineChanges } from "./line-changes.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useVersionChanges } from "#ui/base/data/use-versions.ts";
import { showPreviewModeAtom } from "#ui/base/state/panels.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface ModifiedFilesPanelProps {
  appId: number;
  commitHash: string;
  /**
   * Goes to useVersionChanges along with the app and the version, and is used for nothing else
   * here.
   */
  requestId: string | null | undefined;
  /** The buttons of the last turn. */
  children: ReactNode;
}

/** The files that the last answer changed; each opens its diff in the code view. */
export function ModifiedFilesPanel({
  appId,
  commitHash: versionId,
  requestId,
  children,
}: ModifiedFilesPanelProps) {
  const { t } = useTranslator("chat");
  // The store is taken directly because the mode is only written here; reading the atom through a
  // hook would render the panel again whenever it changes.
  const store = useStore();
  const { send } = useVersionPreview(appId);
  // Until there are changes this is an empty list: the heading and the rows are left out, but the
  // card and the buttons passed as children still show.
  const changes = useVersionChanges(appId, versionId, requestId).changes ?? [];
  const showDiff = (path: string) => {
    // The version appears twice, once for the event and once inside file, and both must name the
    // same commit. Without the mode change after it, the diff could be selected while the panel
    // shows something else.
    send({ type: "VIEW_VERSION_DIFF", appId, versionId, file: { versionId, path } });
    store.set(showPreviewModeAtom, "code");
  };
  return (
    <Card data-testid="modified-files-card">
      {/* Where there is no room for all, the last buttons stay above, and none comes to where another was. */}
      <div className="flex min-h-bar flex-wrap-reverse items-center justify-end gap-1 py-1 pr-1.5 pl-3">
        <span className="mr-auto truncate font-medium">
          {changes.length > 0 && (
            <>
              {richText(t("transcript.lastTurn.modifiedFiles", { count: changes.length }), {
                count: <span className="font-normal text-3" />,
              })}
            </>
          )}
        </span>
        {children}
      </div>
      {changes.length > 0 && (
        <div className="max-h-sm overflow-y-auto border-t p-1">
          {/* To count the changed lines of a thousand files takes seconds. */}
          <LazyStack items={changes} pageSize={20} itemHeight={24} gap="">
            {(change) => (
              <button
                key={change.path}
                type="button"
                title={change.path}
                data-testid="modified-files-row"
                onClick={() => showDiff(change.path)}
                className="flex h-slim w-full cursor-pointer items-center gap-2 rounded-1 px-2 text-small -outline-offset-2 hover:bg-hover"
              >
                <FileChange change={change} />
              </button>
            )}
          </LazyStack>
        </div>
      )}
    </Card>
  );
}

/**
 * Memo compares the change object by identity, so a render of the panel with the same objects
 * doesn't compare the file contents again.
 */
const FileChange = memo(function FileChange({ change }: { change: VersionChange }) {
  // The two parts are cut differently: the folder gives way first, while the name keeps its width
  // up to that of the row.
  const { dir, name } = splitPathForDisplay(change.path);
  // From "a\nb" to "a\nc\nd" one line is common, so the row shows +2 and -1. A count of 0 is
  // hidden; contents that the host replaced with a placeholder give 0 for both, leaving just the
  // letter and the path.
  const { additions, deletions } = countLineChanges(change.oldContent, change.newContent);
  return (
    <>
      <ChangeLetter type={change.type} />
      <span className="mr-auto flex min-w-0">
        <span className="truncate text-3">{dir}</span>
        <span className="max-w-full shrink-0 truncate font-medium">{name}</span>
      </span>
      {additions > 0 && <span className="font-mono text-micro text-ok">+{additions}</span>}
      {deletions > 0 && <span className="font-mono text-micro text-danger">-{deletions}</span>}
    </>
  );
});
