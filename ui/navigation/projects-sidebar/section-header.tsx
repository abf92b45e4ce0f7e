import { useAtom } from "jotai";
import type { ReactNode } from "react";
import { Chevron } from "#ui/kit/chevron.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { collapsedSidebarSectionsAtom } from "#ui/shell/state/sidebar.ts";

interface SidebarSectionHeaderProps {
  label: string;
  /** `SidebarSectionAction`s, at the right end. */
  actions?: ReactNode;
  collapsed?: boolean;
  /** Makes the label a button. */
  onToggleCollapsed?: () => void;
}

/** Heads a section of the sidebar. The section's rows follow it in a `Collapse`. */
export function SidebarSectionHeader({
  label,
  actions,
  collapsed = false,
  onToggleCollapsed,
}: SidebarSectionHeaderProps) {
  return (
    <div className="mt-2 flex h-control items-center gap-1 text-small font-semibold text-2">
      {onToggleCollapsed ? (
        <button
          type="button"
          aria-expanded={!collapsed}
          onClick={onToggleCollapsed}
          className="flex h-full min-w-0 flex-1 items-center gap-1 rounded-2 pl-1 text-left icon-12 hover:text-1"
        >
          <Chevron open={!collapsed} />
          <span className="truncate">{label}</span>
        </button>
      ) : (
        <span className="min-w-0 flex-1 truncate pl-1">{label}</span>
      )}
      {actions}
    </div>
  );
}

interface SidebarSectionActionProps {
  title: string;
  onClick: () => void;
  /** The icon. */
  children: ReactNode;
}

export function SidebarSectionAction({ title, onClick, children }: SidebarSectionActionProps) {
  return (
    <IconButton size="sm" label={title} onClick={onClick}>
      {children}
    </IconButton>
  );
}

/** Remembers for all windows, and across restarts, whether a section is collapsed. */
export function useSidebarSectionCollapse(key: string) {
  const [sections, setSections] = useAtom(collapsedSidebarSectionsAtom);
  const collapsed = sections[key] ?? false;
  return { collapsed, toggle: () => setSections((all) => ({ ...all, [key]: !all[key] })) };
}
