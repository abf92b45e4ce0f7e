import { FilePlus, FolderOpen, FolderPlus, Pencil, TextCursorInput, Trash2 } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import type { FileManager } from "../manager/use-file-manager.ts";
import { copyPath, revealInFolder } from "../path-actions.ts";
import { absolutePathOf } from "../paths.ts";
import type { FileTreeNode } from "../tree/tree-nodes.ts";

type Actions = FileManager["actions"];

export function EntryButtons({
  node: { path, isDirectory },
  actions,
}: {
  node: FileTreeNode;
  actions: Actions;
}) {
  return (
    <>
      {isDirectory && (
        <IconButton size="xs" label="New file in folder" onClick={() => actions.newFile(path)}>
          <FilePlus />
        </IconButton>
      )}
      <IconButton size="xs" label="Rename" onClick={() => actions.rename(path)}>
        <Pencil />
      </IconButton>
      <IconButton size="xs" label="Delete" onClick={() => actions.delete(path)}>
        <Trash2 />
      </IconButton>
    </>
  );
}

interface ProjectEntryMenuProps {
  /** Null stands for the project's own folder. */
  node: FileTreeNode | null;
  actions: Actions;
  rootPath: string | undefined;
}

export function ProjectEntryMenu({ node, actions, rootPath }: ProjectEntryMenuProps) {
  const path = node?.path ?? "";
  const absolutePath = absolutePathOf(rootPath, path);
  const creating = (
    <>
      <MenuItem icon={<FilePlus />} onClick={() => actions.newFile(path)}>
        New File
      </MenuItem>
      <MenuItem icon={<FolderPlus />} onClick={() => actions.newFolder(path)}>
        New Folder
      </MenuItem>
    </>
  );
  if (!node) return creating;
  return (
    <>
      {node.isDirectory && (
        <>
          {creating}
          <MenuSeparator />
        </>
      )}
      <MenuItem icon={<Pencil />} onClick={() => actions.rename(path)}>
        Rename
      </MenuItem>
      <MenuItem
        icon={<TextCursorInput />}
        onClick={() => copyPath(absolutePath ?? path, "Copied absolute path")}
      >
        Copy Absolute Path
      </MenuItem>
      <MenuItem icon={<TextCursorInput />} onClick={() => copyPath(path, "Copied relative path")}>
        Copy Relative Path
      </MenuItem>
      {absolutePath && (
        <MenuItem icon={<FolderOpen />} onClick={() => revealInFolder(absolutePath)}>
          Reveal in Folder
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem icon={<Trash2 />} danger onClick={() => actions.delete(path)}>
        Delete
      </MenuItem>
    </>
  );
}
