/*
 * Joins the search field, the file tree and the file dialogs into one pane. The search text
 * decides whether results or the tree are shown, and opening something from either goes to shared
 * state outside the pane. The file manager carries out the menu's actions and reports back through
 * callbacks that keep the selection in step. Markers and links are looked up by path, so a row
 * needs nothing more than its node.
 */
import { useAtom, useSetAtom } from "jotai";
import { useMemo, useState } from "react";
import { SearchField } from "#ui/kit/search-field.tsx";
import { selectedCodeFileAtom, showCodeLineAtom } from "#ui/base/state/panels.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useFilesWithEdits } from "../editor/edit-states.ts";
import { FileManagerDialogs } from "../manager/file-manager-dialogs.tsx";
import { useFileManager } from "../manager/use-file-manager.ts";
import { useChangeMarkers } from "./change-markers.ts";
import { EntryMenu, FolderMenu } from "./entry-menu.tsx";
import { EntryName } from "./entry-name.tsx";
import { FileTree } from "./file-tree.tsx";
import { LinkProjectDialog } from "./link-project-dialog.tsx";
import { MentionButton } from "./mention-button.tsx";
import { SearchResults } from "./search-results.tsx";
import { buildFileTree, type FileTreeNode } from "./tree-nodes.ts";
import { useExpansion } from "./use-expansion.ts";
import { useLinks } from "./use-links.ts";
import { useSearchAppFiles } from "./use-search-app-files.ts";

interface FileTreePanelProps {
  appId: number;
  files: readonly string[];
  appRootPath: string;
}

/** The left pane of the code view. It belongs to one app: give it a key. */
export function FileTreePanel({ appId, files, appRootPath }: FileTreePanelProps) {
  const { t } = useTranslator("home");
  const [selected, setSelected] = useAtom(selectedCodeFileAtom);
  const showLine = useSetAtom(showCodeLineAtom);
  const [searchText, setSearchText] = useState("");
  // The path whose link dialog is open, or null for no dialog. Closing unmounts the dialog, so
  // each opening starts with fresh state.
  const [linkSource, setLinkSource] = useState<string | null>(null);
  const search = useSearchAppFiles(appId, searchText);
  // Adds files that have edits but are no longer in `files`, so a row still leads to those edits.
  // The markers and the manager get the plain list.
  const shownFiles = useFilesWithEdits(appId, files);
  const expansion = useExpansion(2);
  const markerOf = useChangeMarkers(appId, files);
  const links = useLinks(appId);
  const manager = useFileManager({
    appId,
    existingPaths: files,
    // Selects the new file at once; a null `line` asks for no particular line.
    onFileCreated: (path) => setSelected({ path, line: null }),
    // The updater form looks at the selection as it is when the move ends, not as it was at
    // render. A selected file that is gone is deselected, and any other stays.
    onMoved: (isGone) => setSelected((file) => (file && isGone(file.path) ? null : file)),
  });
  const { newFolders } = manager;
  // The tree is built from file paths, which cannot show an empty folder, so new folders are
  // passed separately.
  const nodes = useMemo(() => buildFileTree(shownFiles, newFolders), [shownFiles, newFolders]);

  const renderName = ({ name, path, isDirectory }: FileTreeNode) => (
    <EntryName
      name={name}
      isDirectory={isDirectory}
      marker={markerOf(path)}
      isLinked={links.isLinked(path)}
    />
  );
  // No node means the empty space below the rows, where the menu acts on the project's own folder,
  // "". The item that removes a link needs `links.isLinked` to be true, which the check made on
  // opening the menu can bring about while the menu is already open.
  const renderMenu = (node: FileTreeNode | null) =>
    node ? (
      <EntryMenu
        node={node}
        manager={manager}
        appRootPath={appRootPath}
        onLink={() => setLinkSource(node.path)}
        onRemoveLink={links.isLinked(node.path) ? () => links.remove(node.path) : undefined}
      />
    ) : (
      <FolderMenu folder="" manager={manager} />
    );

  return (
    <>
      <div
        className="flex h-full min-w-0 flex-col"
        onDragOver={(event) => event.preventDefault()}
        onDrop={(event) => {
          // A drag without files, such as selected text, keeps the browser's own handling. Dropped
          // files go to the project's own folder.
          if (event.dataTransfer.files.length === 0) return;
          event.preventDefault();
          manager.actions.drop([...event.dataTransfer.files], "");
        }}
      >
        <div className="mb-1 flex h-bar shrink-0 items-center border-b px-1">
          <SearchField
            data-testid="file-tree-search"
            className="min-w-0 flex-1"
            placeholder={t("preview.searchFileContents")}
            clearLabel={t("preview.clearSearch")}
            busy={search.loading}
            value={searchText}
            onValueChange={setSearchText}
          />
        </div>
        {search.isActive ? (
          <SearchResults
            search={search}
            markerOf={markerOf}
            onOpen={(path, line) => showLine({ appId, path, line })}
          />
        ) : (
          <FileTree
            nodes={nodes}
            hasChevrons={false}
            expansion={expansion}
            selectedPath={selected?.path ?? null}
            onSelect={(path) => setSelected({ path, line: null })}
            markerOf={({ path }) => markerOf(path)}
            renderName={renderName}
            renderActions={({ path, isDirectory }) => !isDirectory && <MentionButton path={path} />}
            renderMenu={renderMenu}
            onMenuOpen={({ path }) => links.check(path)}
          />
        )}
      </div>
      <FileManagerDialogs manager={manager} />
      {linkSource !== null && (
        <LinkProjectDialog
          open
          onOpenChange={() => setLinkSource(null)}
          sourceAppId={appId}
          sourcePath={linkSource}
        />
      )}
    </>
  );
}
