import { anyCase } from "#bridge/shared/any-case.ts";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { parentFolderPath } from "../paths.ts";

export interface FileTreeNode {
  name: string;
  path: string;
  isDirectory: boolean;
  /** 0 at the top. */
  level: number;
  children: FileTreeNode[];
}

const collator = new Intl.Collator();
const foldersFirst = (a: FileTreeNode, b: FileTreeNode) =>
  Number(b.isDirectory) - Number(a.isDirectory) || collator.compare(a.name, b.name);

/** Returns the top level, sorted at every depth. Folders that hold no file must be listed. */
export function buildFileTree(
  filePaths: readonly string[],
  folderPaths: readonly string[] = [],
): FileTreeNode[] {
  const root: FileTreeNode = { name: "", path: "", isDirectory: true, level: -1, children: [] };
  const folders = new Map([["", root]]);
  const add = (path: string, isDirectory: boolean): FileTreeNode => {
    const parent = folderAt(parentFolderPath(path));
    const node = {
      name: fileNameOf(path),
      path,
      isDirectory,
      level: parent.level + 1,
      children: [],
    };
    parent.children.push(node);
    if (isDirectory) folders.set(path, node);
    return node;
  };
  const folderAt = (path: string) => folders.get(path) ?? add(path, true);

  for (const path of folderPaths) folderAt(path);
  for (const path of filePaths) add(path, false);
  for (const { children } of folders.values()) children.sort(foldersFirst);
  return root.children;
}

/** Keeps the nodes whose name contains the text, and the folders that lead to them. */
export function filterFileTree(nodes: FileTreeNode[], text: string): FileTreeNode[] {
  if (text.trim() === "") return nodes;
  const wanted = anyCase(text);
  return nodes.flatMap((node) => {
    const children = filterFileTree(node.children, text);
    return children.length > 0 || anyCase(node.name).includes(wanted) ? { ...node, children } : [];
  });
}

/** The nodes from top to bottom, without what is inside closed folders. */
export function visibleNodes(
  nodes: FileTreeNode[],
  isExpanded: (folder: FileTreeNode) => boolean,
  rows: FileTreeNode[] = [],
): FileTreeNode[] {
  for (const node of nodes) {
    rows.push(node);
    if (node.isDirectory && isExpanded(node)) visibleNodes(node.children, isExpanded, rows);
  }
  return rows;
}
