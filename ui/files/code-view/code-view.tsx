/*
 * Chooses what the code pane shows and keeps its fullscreen state. The selected app is looked up
 * first; with one at hand, a diff takes precedence over the return to the latest version, that
 * over a notice about a version still checked out, and that over the tree with its viewer. The
 * same diff and edit objects go to the header, so its buttons act on what the body shows. The tree
 * and the viewer meet in the atom of the selected file.
 */
import { useAtom, useAtomValue } from "jotai";
import { FileText } from "lucide-react";
import { useEffect, useState } from "react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { cn } from "#ui/kit/cn.ts";
import { ResizableDivider, ResizablePanel } from "#ui/kit/resizable.tsx";
import { useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { useUncommittedFiles } from "#ui/base/data/use-repository-status.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { selectedCodeFileAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { StagedDiffView } from "../diff/staged-diff-view.tsx";
import { VersionDiffView } from "../diff/version-diff-view.tsx";
import { PaneNotice, PreviewLoading } from "../pane-notice.tsx";
import { FileTreePanel } from "../tree/file-tree-panel.tsx";
import { TreeBesideFile } from "../tree/tree-beside-file.tsx";
import { FileViewer } from "../viewers/file-viewer.tsx";
import { CodeViewHeader } from "./code-view-header.tsx";
import { useEditLatest } from "./use-edit-latest.ts";
import { useShownDiff } from "./use-shown-diff.ts";

/** The preview panel's code mode: the selected app's files, or one of its diffs. */
export function CodeView() {
  const { t } = useTranslator("home");
  const { app, loading } = useApp(useAtomValue(selectedAppIdAtom));
  const isStartingOrStopping = useRunApp().loading;
  // The key mounts a new view for another app, so fullscreen and the state inside the edit hook do
  // not carry over. An app that is already there is shown even while loading is set.
  if (app) return <AppCode key={app.id} app={app} isLoading={isStartingOrStopping} />;
  if (loading) return <PreviewLoading label={t("preview.loadingFiles")} />;
  return <PaneNotice>{t("preview.noAppSelected")}</PaneNotice>;
}

function AppCode({ app, isLoading }: { app: AppDetails; isLoading: boolean }) {
  const { t } = useTranslator("home");
  const diff = useShownDiff(app.id);
  const editLatest = useEditLatest(app, diff);
  const { hasUncommittedFiles } = useUncommittedFiles(app.id);
  const [isFullscreen, setFullscreen] = useFullscreen();

  // The order of these checks is the precedence. A diff with a null version id is that of the
  // uncommitted changes, so it has to be tested after the one with an id.
  const renderBody = () => {
    if (diff?.versionId) return <VersionDiffView appId={app.id} versionId={diff.versionId} />;
    if (diff) return <StagedDiffView appId={app.id} />;
    if (editLatest.isReturning)
      return <PreviewLoading label={t("preview.returningToLatestVersion")} />;
    if (editLatest.holdNotice) return <PaneNotice>{editLatest.holdNotice}</PaneNotice>;
    // Uncommitted changes count as well: an app whose last file was just deleted has an empty
    // list, yet still needs the header with its commit menu. Null tells the caller that there is
    // nothing to show.
    return app.files.length > 0 || hasUncommittedFiles ? <TreeAndViewer app={app} /> : null;
  };
  const body = renderBody();
  // Only then: a save may start the app again, and the user types on.
  if (!body && isLoading) return <PreviewLoading label={t("preview.loadingFiles")} />;
  // Both early returns leave out the header too, and with it the commit menu and the fullscreen
  // switch.
  if (!body) return <PaneNotice>{t("preview.noFilesFound")}</PaneNotice>;
  return (
    <div className={cn("flex h-full flex-col bg-paper", isFullscreen && "fixed inset-0 z-50")}>
      <CodeViewHeader
        app={app}
        diff={diff}
        editLatest={editLatest}
        isFullscreen={isFullscreen}
        onToggleFullscreen={() => setFullscreen(!isFullscreen)}
      />
      <div className="min-h-0 flex-1">{body}</div>
    </div>
  );
}

function TreeAndViewer({ app }: { app: AppDetails }) {
  const { t } = useTranslator("home");
  const [file, setFile] = useAtom(selectedCodeFileAtom);
  // Tree and viewer get the same root; the stored path stands in where no resolved one is known.
  const appRootPath = app.resolvedPath ?? app.path;
  return (
    <TreeBesideFile id="code-view-file-tree">
      <ResizablePanel id="code-view-tree" defaultSize="33%" minSize="15%">
        <FileTreePanel appId={app.id} files={app.files} appRootPath={appRootPath} />
      </ResizablePanel>
      <ResizableDivider aria-label={t("files.codeView.resizeFileTree")} />
      <ResizablePanel
        id="code-view-viewer"
        defaultSize="67%"
        minSize="30%"
        style={{ overflow: "hidden" }}
      >
        {file ? (
          <FileViewer
            appId={app.id}
            filePath={file.path}
            initialLine={file.line}
            appRootPath={appRootPath}
            onOpenFile={(path) => setFile({ path, line: null })}
          />
        ) : (
          <PaneNotice icon={<FileText />}>{t("preview.selectFileToView")}</PaneNotice>
        )}
      </ResizablePanel>
    </TreeBesideFile>
  );
}

/** Escape ends it. */
function useFullscreen() {
  const [isFullscreen, setFullscreen] = useState(false);
  useEffect(() => {
    // The key listener exists just while the view is fullscreen. The cleanup removes it on leaving
    // as well as on unmounting, so Escape has no effect here otherwise.
    if (!isFullscreen) return undefined;
    const onKeyDown = ({ key }: KeyboardEvent) => {
      if (key === "Escape") setFullscreen(false);
    };
    addEventListener("keydown", onKeyDown);
    return () => removeEventListener("keydown", onKeyDown);
  }, [isFullscreen]);
  return [isFullscreen, setFullscreen] as const;
}
