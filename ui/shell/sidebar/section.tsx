import { useAtom } from "jotai";
import type { ReactNode } from "react";
import { Chevron } from "#ui/kit/chevron.tsx";
import { Collapse } from "#ui/kit/collapse.tsx";
import { IconButton, type IconButtonProps } from "#ui/kit/icon-button.tsx";
import { collapsedSidebarSectionsAtom } from "./collapsed-sections.ts";

interface SidebarSectionProps {
  /** Under which it is remembered that the section is collapsed. */
  id: string;
  label: string;
  actions?: ReactNode;
  children: ReactNode;
}

export function SidebarSection({ id, label, actions, children }: SidebarSectionProps) {
  const { collapsed, toggle } = useSidebarSectionCollapse(id);
  return (
    <section aria-label={label}>
      <SidebarSectionHeader
        label={label}
        actions={actions}
        collapsed={collapsed}
        onToggleCollapsed={toggle}
      />
      <Collapse open={!collapsed}>{children}</Collapse>
    </section>
  );
}

interface SidebarSectionHeaderProps {
  label: string;
  /** `SidebarSectionAction`s, at the right end. */
  actions?: ReactNode;
  collapsed?: boolean;
  /** Makes the label a button. */
  onToggleCollapsed?: () => void;
}

function SidebarSectionHeader({
  label,
  actions,
  collapsed = false,
  onToggleCollapsed,
}: SidebarSectionHeaderProps) {
  return (
    <div className="mt-2 flex h-control items-center text-small font-semibold text-2 @wide:gap-1">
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

interface SidebarSectionActionProps extends Omit<IconButtonProps, "label" | "size"> {
  title: string;
  /** The icon. */
  children: ReactNode;
}

/** A button in the header of a section; also the trigger of a menu. */
export function SidebarSectionAction({ title, ...props }: SidebarSectionActionProps) {
  return <IconButton label={title} className="size-chip icon-14 @wide:size-slim" {...props} />;
}

/** Remembers for all windows, and across restarts, whether a section is collapsed. */
function useSidebarSectionCollapse(key: string) {
  const [sections, setSections] = useAtom(collapsedSidebarSectionsAtom);
  const collapsed = sections[key] ?? false;
  return { collapsed, toggle: () => setSections((all) => ({ ...all, [key]: !all[key] })) };
}
