/*
 * Builds the items of the tree's context menu and passes each choice on to the file manager, the
 * path helpers or the caller's callbacks. The folder items stand alone for the project's own
 * folder and come first in the menu of any other folder, so both places offer the same way to
 * create and paste. Nothing here changes files itself: the items hand over a path relative to the
 * project, and only copying the absolute path and revealing need the root folder.
 */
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
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { FileManager } from "../manager/use-file-manager.ts";
import { copyPath, revealInFolder } from "../path-actions.ts";
import { absolutePathOf } from "../paths.ts";
import type { FileTreeNode } from "./tree-nodes.ts";

/** What can be put into a folder, also into the project's own. */
export function FolderMenu({ folder, manager }: { folder: string; manager: FileManager }) {
  const { t } = useTranslator("home");
  // `canPaste` is one flag for the whole manager, not for each folder, so a paste that conflicts
  // with this folder's content is still offered here.
  const { actions, canPaste } = manager;
  return (
    <>
      <MenuItem icon={<FilePlus />} onClick={() => actions.newFile(folder)}>
        {t("files.tree.newFile")}
      </MenuItem>
      <MenuItem icon={<FolderPlus />} onClick={() => actions.newFolder(folder)}>
        {t("files.tree.newFolder")}
      </MenuItem>
      <MenuItem
        icon={<ClipboardPaste />}
        disabled={!canPaste}
        onClick={() => actions.paste(folder)}
      >
        {t("files.tree.paste")}
      </MenuItem>
    </>
  );
}

interface EntryMenuProps {
  node: FileTreeNode;
  manager: FileManager;
  /**
   * May be empty while the folder is unknown, which turns off the items that need an absolute
   * path.
   */
  appRootPath: string;
  onLink: () => void;
  /** Given for an entry that is a link. */
  onRemoveLink?: () => void;
}

export function EntryMenu({ node, manager, appRootPath, onLink, onRemoveLink }: EntryMenuProps) {
  const { t } = useTranslator("home");
  const { path } = node;
  const { actions } = manager;
  // With the root "/apps/shop/" and the path "src/a.ts" this gives "/apps/shop/src/a.ts". It is
  // null for an empty root; the items below are then disabled, and their handlers test it again
  // because its type still allows null.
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
        {t("files.tree.rename")}
      </MenuItem>
      <MenuItem icon={<Copy />} onClick={() => actions.copy(path)}>
        {t("files.tree.copy")}
      </MenuItem>
      <MenuItem icon={<Scissors />} onClick={() => actions.cut(path)}>
        {t("files.tree.cut")}
      </MenuItem>
      <MenuItem icon={<FolderInput />} onClick={() => actions.moveTo(path)}>
        {t("files.tree.moveTo")}
      </MenuItem>
      <MenuItem icon={<Trash2 />} danger onClick={() => actions.delete(path)}>
        {t("common:delete")}
      </MenuItem>
      <MenuSeparator />
      <MenuItem
        icon={<TextCursorInput />}
        disabled={!absolutePath}
        onClick={() => absolutePath && copyPath(absolutePath, t("files.tree.copiedAbsolutePath"))}
      >
        {t("files.tree.copyAbsolutePath")}
      </MenuItem>
      <MenuItem
        icon={<TextCursorInput />}
        onClick={() => copyPath(path, t("files.tree.copiedRelativePath"))}
      >
        {t("files.tree.copyRelativePath")}
      </MenuItem>
      <MenuItem
        icon={<FolderOpen />}
        disabled={!absolutePath}
        onClick={() => absolutePath && revealInFolder(absolutePath)}
      >
        {t("files.tree.revealInFolder")}
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={<Link2 />} onClick={onLink}>
        {t("files.tree.linkAnotherProject")}
      </MenuItem>
      {onRemoveLink && (
        <MenuItem icon={<Unlink />} danger onClick={onRemoveLink}>
          {t("files.tree.removeLink")}
        </MenuItem>
      )}
    </>
  );
}
