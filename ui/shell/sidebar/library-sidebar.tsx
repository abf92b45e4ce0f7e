import { useLocation } from "@tanstack/react-router";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { libraryNavItems } from "./library-nav-items.ts";
import { SidebarTitle } from "./sidebar-title.tsx";
import { RouteLink } from "./route-link.tsx";

/** The library by kind. */
export function LibrarySidebar() {
  const path = useLocation({ select: ({ pathname }) => pathname });
  // "/library" is the beginning of all others, so it is active on its own page only.
  const isActive = (to: string) => path === to || (to !== "/library" && path.startsWith(to));
  return (
    <>
      <SidebarTitle>Library</SidebarTitle>
      {libraryNavItems.map(({ id, label, to, Icon }) => (
        <NavRow key={id} icon={<Icon />} active={isActive(to)} render={<RouteLink to={to} />}>
          {label}
        </NavRow>
      ))}
    </>
  );
}
