import { useLocation } from "@tanstack/react-router";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { libraryNavItems } from "./library-nav-items.ts";
import { SidebarTitle } from "./sidebar-title.tsx";
import { RouteLink } from "./route-link.tsx";

/** The library by kind. */
export function LibrarySidebar() {
  const { t } = useTranslator("home");
  const path = useLocation({ select: ({ pathname }) => pathname });
  // "/library" is the beginning of all others, so it is active on its own page only.
  const isActive = (to: string) => path === to || (to !== "/library" && path.startsWith(to));
  return (
    <>
      <SidebarTitle>{t("shell.sidebar.library")}</SidebarTitle>
      {libraryNavItems.map(({ id, label, to, Icon }) => (
        <NavRow key={id} icon={<Icon />} active={isActive(to)} render={<RouteLink to={to} />}>
          {t(label)}
        </NavRow>
      ))}
    </>
  );
}
