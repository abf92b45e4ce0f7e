/*
 * Lists the uncommitted files and shows the diff of one. The chosen path lives in a shared atom,
 * which the list writes; the file is looked up in the current list, and its diff is then queried
 * from the host.
 */
import { useQuery } from "@tanstack/react-query";
import { useAtom } from "jotai";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { ChangedFile } from "#ui/shared/versions/commit/changed-file.tsx";
import { useUncommittedFiles } from "#ui/base/data/use-repository-status.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { stagedDiffFileAtom } from "#ui/base/state/panels.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { DiffBrowser, DiffNotice, pickDiffFile } from "./diff-browser.tsx";
import { FileDiffEditor } from "./file-diff-editor.tsx";

/** What has changed since the app's last version. */
export function StagedDiffView({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { uncommittedFiles, isLoading } = useUncommittedFiles(appId);
  const [preferredPath, setPreferredPath] = useAtom(stagedDiffFileAtom);
  // When the preferred file leaves the list, for example after a commit, the first remaining one
  // is shown. The atom keeps the old path, so that file is shown again if it returns.
  const shown = pickDiffFile(uncommittedFiles, preferredPath);
  if (!shown)
    return (
      <DiffNotice>{t(isLoading ? "preview.loadingChanges" : "preview.noStagedChanges")}</DiffNotice>
    );
  return (
    <DiffBrowser
      files={uncommittedFiles}
      shown={shown}
      renderFile={(file) => <ChangedFile file={file} />}
      onSelect={setPreferredPath}
      testIds={{ pane: "staged-diff-view", file: "staged-diff-file" }}
    >
      <UncommittedDiff key={`${appId}:${shown.path}`} appId={appId} filePath={shown.path} />
    </DiffBrowser>
  );
}

function UncommittedDiff(file: { appId: number; filePath: string }) {
  const { t } = useTranslator("home");
  // A cached diff counts as stale at once: it is shown on mounting while a new one is fetched,
  // since the file may have changed meanwhile.
  const { data: diff, isError } = useQuery({
    queryKey: queryKeys.uncommittedFiles.diff(file),
    queryFn: () => ipcClient.git.getUncommittedFileDiff(file),
    staleTime: 0,
  });
  // Tested before the data, because a failed refetch can leave an older diff in place, which would
  // then pass for the current one.
  if (isError) return <DiffNotice isError>{t("preview.failedToLoadChanges")}</DiffNotice>;
  if (!diff) return <DiffNotice>{t("preview.loadingChanges")}</DiffNotice>;
  // Such as a new file that is empty.
  if (!diff.oldContent && !diff.newContent)
    return <DiffNotice>{t("preview.noChangesToDisplay")}</DiffNotice>;
  return (
    <FileDiffEditor
      filePath={diff.path}
      oldContent={diff.oldContent}
      newContent={diff.newContent}
    />
  );
}
