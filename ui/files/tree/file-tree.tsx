import { Folder, FolderOpen } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useMemo, useRef, useState } from "react";
import { Virtuoso, type VirtuosoHandle } from "react-virtuoso";
import { ContextMenu } from "#ui/kit/context-menu.tsx";
import { Tree, TreeRow } from "#ui/kit/tree.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { fileIcon } from "../file-categories.tsx";
import type { FileChangeMarker } from "./change-markers.ts";
import { type FileTreeNode, visibleNodes } from "./tree-nodes.ts";
import type { Expansion } from "./use-expansion.ts";

/** The height of a `TreeRow`; knowing it, the list measures nothing. */
const rowHeight = 24;

interface FileTreeProps {
  nodes: FileTreeNode[];
  expansion: Expansion;
  selectedPath: string | null;
  onSelect: (path: string) => void;
  hasChevrons?: boolean;
  markerOf?: (node: FileTreeNode) => FileChangeMarker | undefined;
  renderName: (node: FileTreeNode) => ReactNode;
  /** Buttons of the row that has the pointer or the focus. */
  renderActions: (node: FileTreeNode) => ReactNode;
  /** The items of the context menu; `node` is null for the empty space below the rows. */
  renderMenu: (node: FileTreeNode | null) => ReactNode;
  onMenuOpen?: (node: FileTreeNode) => void;
}

/** A project's files. Only the rows in view exist, and all of them share one context menu. */
export function FileTree({ nodes, renderMenu, onMenuOpen, ...rowProps }: FileTreeProps) {
  const { t } = useTranslator("home");
  const { isExpanded } = rowProps.expansion;
  const rows = useMemo(() => visibleNodes(nodes, isExpanded), [nodes, isExpanded]);
  const [menuNode, setMenuNode] = useState<FileTreeNode | null>(null);
  const openMenu = (node: FileTreeNode) => {
    setMenuNode(node);
    onMenuOpen?.(node);
  };
  const list = useRef<VirtuosoHandle>(null);
  // The tree's own Home and End know only the rows that exist.
  const jumpToEnd = (event: KeyboardEvent) => {
    if (event.key !== "Home" && event.key !== "End") return;
    event.preventDefault();
    event.stopPropagation();
    const index = event.key === "Home" ? 0 : rows.length - 1;
    const scroller = event.currentTarget;
    list.current?.scrollIntoView({
      index,
      done: () => scroller.querySelector<HTMLElement>(`[data-index="${index}"] > *`)?.focus(),
    });
  };
  const renderRow = (_index: number, node: FileTreeNode) => (
    <Row {...rowProps} node={node} onContextMenu={() => openMenu(node)} />
  );
  return (
    <ContextMenu menu={renderMenu(menuNode)}>
      <div className="min-h-0 flex-1" onContextMenuCapture={() => setMenuNode(null)}>
        <Tree aria-label={t("files.tree.files")} className="h-full">
          <Virtuoso
            ref={list}
            role="group"
            tabIndex={-1}
            onKeyDown={jumpToEnd}
            data={rows}
            fixedItemHeight={rowHeight}
            // The arrow keys can only move to a row that exists.
            increaseViewportBy={10 * rowHeight}
            computeItemKey={(_index, { path }) => path}
            itemContent={renderRow}
          />
        </Tree>
      </div>
    </ContextMenu>
  );
}

interface RowProps extends Omit<FileTreeProps, "nodes" | "renderMenu" | "onMenuOpen"> {
  node: FileTreeNode;
  onContextMenu: () => void;
}

function Row({
  node,
  expansion,
  selectedPath,
  onSelect,
  hasChevrons,
  markerOf,
  renderName,
  renderActions,
  onContextMenu,
}: RowProps) {
  // Buttons with tooltips in every row would make scrolling slow, so they come when needed.
  const [wasReached, setReached] = useState(false);
  const expanded = node.isDirectory ? expansion.isExpanded(node) : undefined;
  const folderIcon = expanded ? <FolderOpen /> : <Folder />;
  return (
    <TreeRow
      data-testid={node.isDirectory ? "file-tree-dir" : "file-tree-file"}
      data-path={node.path}
      data-marker={markerOf?.(node)}
      className="mx-1 pr-0.5"
      title={node.path}
      hasChevron={hasChevrons}
      level={node.level}
      expanded={expanded}
      selected={node.path === selectedPath}
      icon={node.isDirectory ? folderIcon : fileIcon(node.path)}
      trailing={wasReached && <RowActions>{renderActions(node)}</RowActions>}
      onPointerEnter={() => setReached(true)}
      onFocus={() => setReached(true)}
      onContextMenu={onContextMenu}
      onClick={() => (node.isDirectory ? expansion.toggle(node) : onSelect(node.path))}
    >
      {renderName(node)}
    </TreeRow>
  );
}

/**
 * Shows while its row has the pointer or the keyboard's focus; a click does not reach the row. As the Tab
 * key goes from the row to a button, only "focus-within" holds: a hidden button could not take the focus.
 */
export function RowActions({ children }: { children: ReactNode }) {
  return (
    <span
      className="hidden group-hover:flex group-focus-visible:flex group-[:focus-within:not(:focus)]:flex"
      onClick={(event) => event.stopPropagation()}
    >
      {children}
    </span>
  );
}
