import {
  ClipboardPaste,
  Copy,
  FilePlus,
  FolderInput,
  FolderOpen,
  FolderPlus,
  Link2,
  Pencil,
  Scissors,
  TextCursorInput,
  Trash2,
  Unlink,
} from "lucide-react";
import { MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import type { FileManager } from "../manager/use-file-manager.ts";
import { copyPath, revealInFolder } from "../path-actions.ts";
import { absolutePathOf } from "../paths.ts";
import type { FileTreeNode } from "./tree-nodes.ts";

/** What can be put into a folder, also into the project's own. */
export function FolderMenu({ folder, manager }: { folder: string; manager: FileManager }) {
  const { actions, canPaste } = manager;
  return (
    <>
      <MenuItem icon={<FilePlus />} onClick={() => actions.newFile(folder)}>
        New file
      </MenuItem>
      <MenuItem icon={<FolderPlus />} onClick={() => actions.newFolder(folder)}>
        New folder
      </MenuItem>
      <MenuItem
        icon={<ClipboardPaste />}
        disabled={!canPaste}
        onClick={() => actions.paste(folder)}
      >
        Paste
      </MenuItem>
    </>
  );
}

interface EntryMenuProps {
  node: FileTreeNode;
  manager: FileManager;
  appRootPath: string;
  onLink: () => void;
  /** Given for an entry that is a link. */
  onRemoveLink?: () => void;
}

export function EntryMenu({ node, manager, appRootPath, onLink, onRemoveLink }: EntryMenuProps) {
  const { path } = node;
  const { actions } = manager;
  const absolutePath = absolutePathOf(appRootPath, path);
  return (
    <>
      {node.isDirectory && (
        <>
          <FolderMenu folder={path} manager={manager} />
          <MenuSeparator />
        </>
      )}
      <MenuItem icon={<Pencil />} onClick={() => actions.rename(path)}>
        Rename
      </MenuItem>
      <MenuItem icon={<Copy />} onClick={() => actions.copy(path)}>
        Copy
      </MenuItem>
      <MenuItem icon={<Scissors />} onClick={() => actions.cut(path)}>
        Cut
      </MenuItem>
      <MenuItem icon={<FolderInput />} onClick={() => actions.moveTo(path)}>
        Move to…
      </MenuItem>
      <MenuItem icon={<Trash2 />} danger onClick={() => actions.delete(path)}>
        Delete
      </MenuItem>
      <MenuSeparator />
      <MenuItem
        icon={<TextCursorInput />}
        disabled={!absolutePath}
        onClick={() => absolutePath && copyPath(absolutePath, "Copied absolute path")}
      >
        Copy absolute path
      </MenuItem>
      <MenuItem icon={<TextCursorInput />} onClick={() => copyPath(path, "Copied relative path")}>
        Copy relative path
      </MenuItem>
      <MenuItem
        icon={<FolderOpen />}
        disabled={!absolutePath}
        onClick={() => absolutePath && revealInFolder(absolutePath)}
      >
        Reveal in folder
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={<Link2 />} onClick={onLink}>
        Link to another project…
      </MenuItem>
      {onRemoveLink && (
        <MenuItem icon={<Unlink />} danger onClick={onRemoveLink}>
          Remove link
        </MenuItem>
      )}
    </>
  );
}
