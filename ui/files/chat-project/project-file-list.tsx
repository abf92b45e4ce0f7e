/*
 * Lists a project's files as a tree that can be filtered, and lets the user create, rename and
 * delete entries. The query's result is split by `indexEntries`, turned into nodes, filtered and
 * drawn, while the file manager gets the unfiltered paths and reports back what was created or is
 * gone. The selection belongs to the parent and changes only through `onSelect`.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { FilePlus, FileText, FolderPlus, RefreshCw } from "lucide-react";
import { useMemo, useState } from "react";
import { type ChatProjectEntry, maxListedEntries } from "#bridge/contracts/chat-project.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { SearchField } from "#ui/kit/search-field.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { revealTurned } from "#ui/shared/user-input/consent-preview.ts";
import { useFilesWithEdits } from "../editor/edit-states.ts";
import { FileManagerDialogs } from "../manager/file-manager-dialogs.tsx";
import { useFileManager } from "../manager/use-file-manager.ts";
import { FileTree } from "../tree/file-tree.tsx";
import { buildFileTree, type FileTreeNode, filterFileTree } from "../tree/tree-nodes.ts";
import { useExpansion } from "../tree/use-expansion.ts";
import { EntryButtons, ProjectEntryMenu } from "./entry-actions.tsx";

const nameTitles = {
  "new-file": phrase("home:files.chatProject.newFile"),
  "new-folder": phrase("home:files.chatProject.newFolder"),
  rename: phrase("home:files.chatProject.rename"),
};

interface ProjectFileListProps {
  projectId: number;
  rootPath: string | undefined;
  selectedPath: string | null;
  /**
   * Null closes the open file.
   */
  onSelect: (path: string | null) => void;
}

export function ProjectFileList({
  projectId,
  rootPath,
  selectedPath,
  onSelect,
}: ProjectFileListProps) {
  const { t } = useTranslator("home");
  // `data` falls back to `noFiles` until a first load succeeds. When a later load fails, the query
  // keeps the old entries, so `error` and a filled tree can occur together.
  const {
    data = noFiles,
    isLoading,
    isFetching,
    error,
    refetch,
  } = useQuery({
    queryKey: queryKeys.appFiles.chatProjectFiles({ appId: projectId }),
    queryFn: () => ipcClient.chatProject.listFiles(projectId),
    // Other programs add files too, and nobody announces that.
    staleTime: 0,
    select: indexEntries,
  });
  const queryClient = useQueryClient();
  // The open file as well.
  const refresh = () =>
    void queryClient.invalidateQueries({
      queryKey: queryKeys.appFiles.byApp({ appId: projectId }),
    });
  const [filter, setFilter] = useState("");
  const files = useFilesWithEdits(projectId, data.files);
  // `data` stands in for `data.folders`. It keeps its identity between renders while the entries
  // are the same, because `indexEntries` is a stable function, so the tree is not rebuilt for
  // nothing.
  const nodes = useMemo(
    () => filterFileTree(buildFileTree(files, data.folders), filter),
    [files, data, filter],
  );
  const expansion = useExpansion(0);
  const manager = useFileManager({
    appId: projectId,
    existingPaths: data.paths,
    onFileCreated: onSelect,
    // `isGone` is asked about the open file itself, so deleting the folder `maps` closes
    // `maps/bay.png` but leaves `maps.png` open.
    onMoved(isGone) {
      if (selectedPath !== null && isGone(selectedPath)) onSelect(null);
    },
  });
  const { actions } = manager;

  // Only the displayed name is changed to show direction characters. Selecting and the actions go
  // on using the real path.
  const renderName = ({ name, path }: FileTreeNode) => (
    <span className="flex items-center gap-1.5">
      <span className="truncate">{revealTurned(name)}</span>
      {data.markdownPaths.has(path) && (
        <Badge className="group-hover:hidden @max-xs:hidden">{t("files.chatProject.md")}</Badge>
      )}
    </span>
  );
  // The order of the checks matters: loading comes before emptiness, or a project would look empty
  // during its first load, and emptiness comes before the filter's result, or an empty project
  // would be told that nothing matches.
  const renderBody = () => {
    // True only during the first load. A later refresh leaves the tree in place and just turns the
    // icon.
    if (isLoading)
      return <p className="px-3 py-1 text-small text-2">{t("files.chatProject.loading")}</p>;
    if (files.length + data.folders.length === 0) {
      // The failure is already shown above the body, and a list that couldn't be read says nothing
      // about whether the project is empty.
      if (error) return null;
      const create = (
        <Button size="sm" onClick={() => actions.newFile("")}>
          {t("files.chatProject.createFirstDocument")}
        </Button>
      );
      return (
        <EmptyState
          icon={<FileText />}
          title={t("files.chatProject.noFilesYet")}
          action={create}
          className="px-0"
        />
      );
    }
    // There are entries, but the filter has left none of them.
    if (nodes.length === 0)
      return (
        <p className="px-3 py-1 text-small wrap-anywhere text-2">
          {t("files.chatProject.noFilesMatch", { filter })}
        </p>
      );
    return (
      <FileTree
        nodes={nodes}
        expansion={expansion}
        selectedPath={selectedPath}
        onSelect={onSelect}
        renderName={renderName}
        renderActions={(node) => <EntryButtons node={node} actions={actions} />}
        renderMenu={(node) => (
          <ProjectEntryMenu node={node} actions={actions} rootPath={rootPath} />
        )}
      />
    );
  };

  // The note about the end of the list counts files and folders together, before filtering. The
  // failure has its place outside the body, so it also appears above a tree from an earlier load.
  return (
    <div className="@container flex h-full flex-col">
      <div className="mb-1 flex min-h-bar shrink-0 flex-wrap items-center gap-1 border-b px-1 py-0.5">
        <SearchField
          className="min-w-0 flex-1 basis-thumb-md"
          placeholder={t("files.chatProject.filterFiles")}
          value={filter}
          onValueChange={setFilter}
        />
        <div className="flex">
          <IconButton
            size="sm"
            label={t("files.chatProject.newFile2")}
            onClick={() => actions.newFile("")}
          >
            <FilePlus />
          </IconButton>
          <IconButton
            size="sm"
            label={t("files.chatProject.newFolder2")}
            onClick={() => actions.newFolder("")}
          >
            <FolderPlus />
          </IconButton>
          <IconButton size="sm" label={t("files.chatProject.refreshFiles")} onClick={refresh}>
            <RefreshCw className={cn(isFetching && "animate-spin")} />
          </IconButton>
        </div>
      </div>
      {data.paths.length >= maxListedEntries && (
        <p className="px-3 py-1 text-small text-2">{t("files.chatProject.listEnds")}</p>
      )}
      {error && (
        <LoadFailure
          title={t("files.chatProject.errorLoadingFiles")}
          error={error}
          onRetry={refetch}
          className="m-2"
        />
      )}
      {renderBody()}
      <FileManagerDialogs manager={manager} nameTitles={nameTitles} />
    </div>
  );
}

function indexEntries(entries: ChatProjectEntry[]) {
  // `isMarkdown` may be missing from an entry, which then counts as not being Markdown.
  const pathsOf = (isWanted: (entry: ChatProjectEntry) => boolean | undefined) =>
    entries.filter(isWanted).map(({ path }) => path);
  const [files, folders] = [
    pathsOf(({ type }) => type === "file"),
    pathsOf(({ type }) => type === "dir"),
  ];
  // For the folder `maps` and the files `maps/bay.png` and `maps.png`, `files` holds two paths,
  // `folders` one, and `paths` all three with the files first.
  return {
    files,
    folders,
    paths: [...files, ...folders],
    markdownPaths: new Set(pathsOf(({ isMarkdown }) => isMarkdown)),
  };
}

/**
 * One shared object, because a new one in each render would make the memo for the tree run again
 * every time while there is no data.
 */
const noFiles = indexEntries([]);
