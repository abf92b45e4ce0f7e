/*
 * Draws the sidebar of the settings, which lists either the sections or the hits of a search,
 * depending on whether the trimmed search text is empty. The top component owns the text; the hits
 * receive it trimmed and clear it through a callback when one is chosen, which brings the sections
 * back. The chosen section is kept in a shared atom.
 */
import { useNavigate } from "@tanstack/react-router";
import { useAtom } from "jotai";
import { useMemo, useState } from "react";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { SearchField } from "#ui/kit/search-field.tsx";
import { scrollPageToTop } from "#ui/base/main-content.ts";
import { activeSettingsSectionAtom } from "#ui/base/settings-page/active-section.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SidebarTitle } from "../sidebar-title.tsx";
import { settingsSearch } from "./search.ts";
import { settingsSectionLabel, settingsSections } from "#ui/base/settings-page/sections.ts";
import type { SettingsSectionId } from "#ui/base/settings-page/sections.ts";
import { useScrollToSetting } from "#ui/base/settings-page/use-scroll-to-setting.ts";

/** The settings by section, and a search over all of them. */
export function SettingsSidebar() {
  const { t } = useTranslator("home");
  const [search, setSearch] = useState("");
  // Blanks alone count as no search, while the field keeps them as typed.
  const query = search.trim();
  return (
    <>
      <SidebarTitle>{t("shell.sidebar.settings")}</SidebarTitle>
      <SearchField
        placeholder={t("shell.sidebar.searchSettings")}
        aria-label={t("shell.sidebar.searchSettings2")}
        clearLabel={t("shell.sidebar.clearSearch")}
        value={search}
        onValueChange={setSearch}
        className="mb-2"
      />
      {query ? <Results query={query} onChosen={() => setSearch("")} /> : <Sections />}
    </>
  );
}

function Sections() {
  const { t } = useTranslator();
  const [active, setActive] = useAtom(activeSettingsSectionAtom);
  const navigate = useNavigate();
  const choose = async (id: SettingsSectionId) => {
    setActive(id);
    await navigate({ to: "/settings" });
    // Comes after the awaited navigation, so that it does not scroll the page that is being left.
    scrollPageToTop();
  };
  return settingsSections.map(({ id, label, Icon, tone }) => (
    <NavRow
      key={id}
      icon={<Icon />}
      active={id === active}
      danger={tone === "danger"}
      onClick={() => void choose(id)}
    >
      {t(label)}
    </NavRow>
  ));
}

function Results({ query, onChosen }: { query: string; onChosen: () => void }) {
  const scrollToSetting = useScrollToSetting({ highlight: true });
  const { t } = useTranslator();
  // Builds the Fuse index anew only when t changes, since the searched texts pass through t;
  // typing reuses it.
  const search = useMemo(() => settingsSearch(t), [t]);
  const results = search.search(query);
  if (results.length === 0)
    return <p className="px-2 py-1 text-3">{t("home:shell.sidebar.noSettingsFound")}</p>;
  return results.map(({ item: { id, label, sectionId } }) => (
    <NavRow
      key={id}
      className="h-tall"
      onClick={() => {
        void scrollToSetting(id, sectionId);
        // Empties the query, so this list gives way to the sections while the scroll may still be
        // under way.
        onChosen();
      }}
    >
      {t(label)}
      <span className="block truncate text-micro font-normal text-3">
        {t(settingsSectionLabel(sectionId))}
      </span>
    </NavRow>
  ));
}
