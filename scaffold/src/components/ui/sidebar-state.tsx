/*
 * Holds the open state of the sidebar and shares it through React context. SidebarProvider keeps
 * two separate flags, one for wide screens and one for the mobile sheet, and toggleSidebar picks
 * between them by screen width. The keyboard shortcut and the components that call useSidebar go
 * through the same functions, so they stay in step.
 */
import {
  createContext,
  useCallback,
  useContext,
  useEffect,
  useMemo,
  useState,
  type ComponentProps,
  type CSSProperties,
} from "react";
import { TooltipProvider } from "@/components/ui/tooltip";
import { useIsMobile } from "@/hooks/use-mobile";
import { cn } from "@/lib/utils";

/**
 * The cast is needed because CSSProperties does not accept custom properties. The provider spreads
 * the caller's style after these, so a caller can override either width.
 */
const widths = {
  "--sidebar-width": "16rem",
  "--sidebar-width-icon": "3rem",
} as CSSProperties;

/** With Ctrl or Cmd. */
const toggleKey = "b";

interface SidebarState {
  state: "expanded" | "collapsed";
  open: boolean;
  setOpen: (open: boolean) => void;
  /** On narrow screens the sidebar opens above the page. */
  isMobile: boolean;
  openMobile: boolean;
  setOpenMobile: (open: boolean) => void;
  toggleSidebar: () => void;
}

const SidebarContext = createContext<SidebarState | null>(null);

/**
 * The context defaults to null, so use outside the provider fails at once with a clear message.
 */
function useSidebar() {
  const sidebar = useContext(SidebarContext);
  if (!sidebar) throw new Error("useSidebar must be used within a SidebarProvider.");
  return sidebar;
}

function SidebarProvider({
  defaultOpen = true,
  open: openByCaller,
  onOpenChange,
  className,
  style,
  children,
  ...props
}: ComponentProps<"div"> & {
  defaultOpen?: boolean;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
}) {
  const isMobile = useIsMobile();
  const [openMobile, setOpenMobile] = useState(false);
  const [ownOpen, setOwnOpen] = useState(defaultOpen);
  // A value from the caller wins, and ?? lets false count as one: open={false} gives false even
  // when ownOpen is true.
  const open = openByCaller ?? ownOpen;

  // When the caller controls open, the visible state changes only after the caller passes a new
  // value in response to onOpenChange.
  const setOpen = useCallback(
    (next: boolean) => {
      setOwnOpen(next);
      onOpenChange?.(next);
    },
    [onOpenChange],
  );
  const toggleSidebar = useCallback(() => {
    if (isMobile) setOpenMobile((shown) => !shown);
    else setOpen(!open);
  }, [isMobile, open, setOpen]);

  useEffect(() => {
    const toggleByKey = (event: KeyboardEvent) => {
      // The comparison is case-sensitive, so Ctrl+Shift+B, which reports "B", is left to the
      // browser.
      if (event.key !== toggleKey || !(event.metaKey || event.ctrlKey)) return;
      event.preventDefault();
      toggleSidebar();
    };
    window.addEventListener("keydown", toggleByKey);
    // The effect runs again whenever toggleSidebar changes; removing the old listener prevents one
    // key press from toggling twice.
    return () => window.removeEventListener("keydown", toggleByKey);
  }, [toggleSidebar]);

  // Memoised so that consumers do not render again whenever the provider does. setOpenMobile is
  // absent from the dependencies because React keeps state setters stable.
  const sidebar = useMemo<SidebarState>(
    () => ({
      state: open ? "expanded" : "collapsed",
      open,
      setOpen,
      isMobile,
      openMobile,
      setOpenMobile,
      toggleSidebar,
    }),
    [open, setOpen, isMobile, openMobile, toggleSidebar],
  );

  return (
    <SidebarContext value={sidebar}>
      <TooltipProvider delayDuration={0}>
        <div
          style={{ ...widths, ...style }}
          className={cn(
            "group/sidebar-wrapper flex min-h-svh w-full has-[[data-variant=inset]]:bg-sidebar",
            className,
          )}
          {...props}
        >
          {children}
        </div>
      </TooltipProvider>
    </SidebarContext>
  );
}

export { SidebarProvider, useSidebar };
