/*
 * Offers the actions on an entry of the project's files in two forms, as small buttons in its row
 * and as the items of its context menu. Both hand the entry's relative path to the same `actions`
 * of the file manager, while copying a path and revealing it in the folder are done directly.
 * Neither form keeps state.
 */
import { FilePlus, FolderOpen, FolderPlus, Pencil, TextCursorInput, Trash2 } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { FileManager } from "../manager/use-file-manager.ts";
import { copyPath, revealInFolder } from "../path-actions.ts";
import { absolutePathOf } from "../paths.ts";
import type { FileTreeNode } from "../tree/tree-nodes.ts";

type Actions = FileManager["actions"];

/**
 * A file gets the buttons for renaming and deleting, and a folder also gets one for a new file.
 * Creating a folder inside a folder is left to the menu.
 */
export function EntryButtons({
  node: { path, isDirectory },
  actions,
}: {
  node: FileTreeNode;
  actions: Actions;
}) {
  const { t } = useTranslator("home");
  return (
    // In a narrow list they would leave no room for the name; the context menu has the same.
    <span className="contents @max-menu:hidden">
      {isDirectory && (
        <IconButton
          size="xs"
          label={t("files.chatProject.newFileInFolder")}
          onClick={() => actions.newFile(path)}
        >
          <FilePlus />
        </IconButton>
      )}
      <IconButton
        size="xs"
        label={t("files.chatProject.rename")}
        onClick={() => actions.rename(path)}
      >
        <Pencil />
      </IconButton>
      <IconButton size="xs" label={t("common:delete")} onClick={() => actions.delete(path)}>
        <Trash2 />
      </IconButton>
    </span>
  );
}

interface ProjectEntryMenuProps {
  /** Null stands for the project's own folder. */
  node: FileTreeNode | null;
  actions: Actions;
  rootPath: string | undefined;
}

export function ProjectEntryMenu({ node, actions, rootPath }: ProjectEntryMenuProps) {
  const { t } = useTranslator("home");
  // The empty path addresses the project's own folder, so new entries land at the top level.
  const path = node?.path ?? "";
  // Without an absolute path, for which `rootPath` may still be missing, the item for copying it
  // falls back to the relative path, and the item for revealing is left out.
  const absolutePath = absolutePathOf(rootPath, path);
  // Shared by the menu of the project's own folder, which has nothing else, and that of a folder,
  // where a separator follows.
  const creating = (
    <>
      <MenuItem icon={<FilePlus />} onClick={() => actions.newFile(path)}>
        {t("files.chatProject.newFile")}
      </MenuItem>
      <MenuItem icon={<FolderPlus />} onClick={() => actions.newFolder(path)}>
        {t("files.chatProject.newFolder")}
      </MenuItem>
    </>
  );
  // The project's own folder can't be renamed or deleted from here.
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
        {t("files.chatProject.rename")}
      </MenuItem>
      <MenuItem
        icon={<TextCursorInput />}
        onClick={() => copyPath(absolutePath ?? path, t("files.chatProject.copiedAbsolutePath"))}
      >
        {t("files.chatProject.copyAbsolutePath")}
      </MenuItem>
      <MenuItem
        icon={<TextCursorInput />}
        onClick={() => copyPath(path, t("files.chatProject.copiedRelativePath"))}
      >
        {t("files.chatProject.copyRelativePath")}
      </MenuItem>
      {absolutePath && (
        <MenuItem icon={<FolderOpen />} onClick={() => revealInFolder(absolutePath)}>
          {t("files.chatProject.revealInFolder")}
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem icon={<Trash2 />} danger onClick={() => actions.delete(path)}>
        {t("common:delete")}
      </MenuItem>
    </>
  );
}
