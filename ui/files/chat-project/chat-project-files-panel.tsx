/*
 * Lays out the file list and the viewer side by side under a bar of buttons. The selected path
 * lives here: the list and the viewer both set it, and null puts a notice in the viewer's place.
 * Whether the chat is hidden and whether the side is open are shared atoms, so those two buttons
 * change the layout outside this component too.
 */
import { useAtom, useSetAtom } from "jotai";
import { FileText, Maximize2, Minimize2, PanelLeftClose, PanelLeftOpen, X } from "lucide-react";
import { useRef, useState } from "react";
import { usePanelRef } from "react-resizable-panels";
import { Badge } from "#ui/kit/badge.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { ResizableDivider, ResizablePanel } from "#ui/kit/resizable.tsx";
import { useApp } from "#ui/base/data/use-apps.ts";
import { isChatPanelHiddenAtom, isPreviewOpenAtom } from "#ui/base/state/panels.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { besideEditor } from "../beside-editor.ts";
import { PaneNotice } from "../pane-notice.tsx";
import { TreeBesideFile } from "../tree/tree-beside-file.tsx";
import { FileViewer } from "../viewers/file-viewer.tsx";
import { ProjectFileList } from "./project-file-list.tsx";

/**
 * Together with the 74% of the content panel this fills the whole width.
 */
const defaultListWidth = "26%";

/** The documents of a project without code, beside its chat. Give it a key for each project. */
export function ChatProjectFilesPanel({ projectId }: { projectId: number }) {
  const { t } = useTranslator("home");
  const { app: project } = useApp(projectId);
  // Local state outlives a change of `projectId`, so without a new key the path of one project
  // would be looked up in the next.
  const [selectedPath, setSelectedPath] = useState<string | null>(null);
  // Set only from the panel's `onResize`, so dragging the divider until the list collapses
  // switches the button as well.
  const [isListCollapsed, setListCollapsed] = useState(false);
  const [isChatHidden, setChatHidden] = useAtom(isChatPanelHiddenAtom);
  const setSideOpen = useSetAtom(isPreviewOpenAtom);
  const list = usePanelRef();
  // A list that appears collapsed would expand to its smallest width, which shows no whole name.
  const expandedWidth = useRef(defaultListWidth);
  // Collapsing at 40% stores "40%", and expanding resizes to that. If the list was collapsed by
  // dragging, nothing is stored, and it returns to the width of the last toggle, or to 26% if
  // there was none.
  const toggleList = () => {
    // The handle is null until the panel is mounted.
    if (!list.current) return;
    if (isListCollapsed) {
      list.current.resize(expandedWidth.current);
    } else {
      // Has to be measured before `collapse`, because afterwards the width is 0.
      expandedWidth.current = `${list.current.getSize().asPercentage}%`;
      list.current.collapse();
    }
  };

  // The collapsed list stays mounted, so its filter and its open dialogs survive. `inert` then
  // keeps the keyboard and screen readers out of what can't be seen. `besideEditor` on the bar
  // leaves the caret in the text when a button is pressed.
  return (
    <div className="flex h-full min-w-0 flex-col">
      <header {...besideEditor} className="flex h-bar shrink-0 items-center gap-1 border-b px-2">
        <IconButton
          label={
            isListCollapsed
              ? t("files.chatProject.expandFileList")
              : t("files.chatProject.collapseFileList")
          }
          onClick={toggleList}
        >
          {isListCollapsed ? <PanelLeftOpen /> : <PanelLeftClose />}
        </IconButton>
        <h2 className="mr-1 truncate font-semibold">
          {project?.name ?? t("files.chatProject.chatProjectLabel")}
        </h2>
        <Badge className="mr-auto min-w-0 shrink truncate">
          {t("files.chatProject.docsFiles")}
        </Badge>
        <IconButton
          label={
            isChatHidden
              ? t("files.chatProject.restoreSplitView")
              : t("files.chatProject.fullModeHideChat")
          }
          onClick={() => setChatHidden(!isChatHidden)}
        >
          {isChatHidden ? <Minimize2 /> : <Maximize2 />}
        </IconButton>
        <IconButton
          label={t("files.chatProject.closePreviewSection")}
          onClick={() => setSideOpen(false)}
        >
          <X />
        </IconButton>
      </header>
      <TreeBesideFile id="chat-project-file-tree">
        <ResizablePanel
          id="chat-project-files-panel"
          panelRef={list}
          collapsible
          defaultSize={defaultListWidth}
          minSize="15%"
          maxSize="55%"
          onResize={({ asPercentage }) => setListCollapsed(asPercentage === 0)}
        >
          <div inert={isListCollapsed} className="h-full overflow-hidden">
            <ProjectFileList
              projectId={projectId}
              rootPath={project?.resolvedPath}
              selectedPath={selectedPath}
              onSelect={setSelectedPath}
            />
          </div>
        </ResizablePanel>
        <ResizableDivider aria-label={t("files.chatProject.resizeFileList")} />
        <ResizablePanel
          id="chat-project-content-panel"
          defaultSize="74%"
          minSize="30%"
          style={{ overflow: "hidden" }}
        >
          {selectedPath === null ? (
            <PaneNotice icon={<FileText />}>
              {t("files.chatProject.selectFilePreviewDocuments")}
            </PaneNotice>
          ) : (
            <FileViewer
              appId={projectId}
              filePath={selectedPath}
              appRootPath={project?.resolvedPath}
              onOpenFile={setSelectedPath}
            />
          )}
        </ResizablePanel>
      </TreeBesideFile>
    </div>
  );
}
