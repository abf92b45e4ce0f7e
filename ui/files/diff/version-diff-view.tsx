/*
 * Lists the files that a version changed and shows the diff of one. The selection lives in the
 * state of the version preview: a click sends an event there, and the next render reads the path
 * back. Both texts come with the list, so choosing another file needs no further query.
 */
import { ChangeLetter } from "#ui/shared/versions/change-letter.tsx";
import { FilePath } from "#ui/shared/versions/commit/changed-file.tsx";
import { selectDiffFile } from "#ui/shared/versions/state.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useVersionChanges } from "#ui/base/data/use-versions.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { DiffBrowser, DiffNotice, pickDiffFile } from "./diff-browser.tsx";
import { FileDiffEditor } from "./file-diff-editor.tsx";

/** What a version changed against the one before it. */
export function VersionDiffView({ appId, versionId }: { appId: number; versionId: string }) {
  const { t } = useTranslator("home");
  const { changes, loading, error } = useVersionChanges(appId, versionId);
  const { state, send } = useVersionPreview(appId);
  const selected = selectDiffFile(state);
  // A selection carries the version it was made in. One from another version is ignored, even if
  // its path occurs here too, and the first file is shown.
  const shown = pickDiffFile(changes, selected?.versionId === versionId ? selected.path : null);
  if (loading) return <DiffNotice>{t("preview.loadingChanges")}</DiffNotice>;
  if (error) return <DiffNotice isError>{t("preview.errorLoadingChanges")}</DiffNotice>;
  // Reached after loading and errors are ruled out, so an absent or empty list really means no
  // changes.
  if (!changes || !shown) return <DiffNotice>{t("preview.noChangesInVersion")}</DiffNotice>;
  return (
    <DiffBrowser
      files={changes}
      shown={shown}
      renderFile={({ type, path }) => (
        <>
          <ChangeLetter type={type} />
          <FilePath path={path} />
        </>
      )}
      onSelect={(path) => send({ type: "SELECT_DIFF_FILE", file: { versionId, path } })}
      testIds={{ pane: "version-diff-view", file: "version-diff-file" }}
    >
      <FileDiffEditor
        key={`${appId}:${versionId}:${shown.path}`}
        filePath={shown.path}
        oldContent={shown.oldContent}
        newContent={shown.newContent}
      />
    </DiffBrowser>
  );
}
