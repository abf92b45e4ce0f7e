import { useAtomValue, useSetAtom } from "jotai";
import { backFromStagedDiffAtom } from "#ui/shared/versions/commit/dialog-state.ts";
import { selectDiffFile, selectDiffTargetVersionId } from "#ui/shared/versions/state.ts";
import { useUncommittedFiles } from "#ui/base/data/use-repository-status.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useVersionChanges } from "#ui/base/data/use-versions.ts";
import { stagedDiffFileAtom } from "#ui/base/state/panels.ts";
import { pickDiffFile } from "../diff/diff-browser.tsx";

export interface ShownDiff {
  /** Null for the diff of the uncommitted changes. */
  versionId: string | null;
  /** The file that the diff shows; none while it has no files. */
  path: string | undefined;
  goBack: () => void;
}

/** The diff that takes the place of tree and editor. That of a version wins. */
export function useShownDiff(appId: number): ShownDiff | null {
  const { state, send } = useVersionPreview(appId);
  const versionId = selectDiffTargetVersionId(state);
  const { changes } = useVersionChanges(appId, versionId);
  const { uncommittedFiles } = useUncommittedFiles(appId);
  const stagedPath = useAtomValue(stagedDiffFileAtom);
  const backFromStagedDiff = useSetAtom(backFromStagedDiffAtom);

  if (versionId !== null) {
    const selected = selectDiffFile(state);
    const file = pickDiffFile(changes, selected?.versionId === versionId ? selected.path : null);
    return { versionId, path: file?.path, goBack: () => send({ type: "CLOSE_VERSION_DIFF" }) };
  }
  if (stagedPath === null) return null;
  const file = pickDiffFile(uncommittedFiles, stagedPath);
  return { versionId, path: file?.path, goBack: backFromStagedDiff };
}
