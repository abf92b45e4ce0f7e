/*
 * Holds the state that the header, the search field and the two tabs share: the view, the search
 * text, the selection and the open collection. The tabs get their part of it as props and report
 * changes back through setters. Changing the view resets the rest, so nothing typed or selected in
 * one tab reaches the other.
 */
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { SearchField } from "#ui/kit/search-field.tsx";
import { TabPanel } from "#ui/kit/tabs.tsx";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { type AppsView, AppsViewTabs } from "./apps-view-tabs.tsx";
import { CollectionsTab } from "./collections-tab.tsx";
import { ProjectsTab } from "./projects-tab.tsx";

/**
 * An empty set and null differ: the set means that selecting has begun with nothing chosen yet,
 * null that it is off. As one shared object it must never be changed, hence `ReadonlySet`.
 */
const noApps: ReadonlySet<number> = new Set();

/** All projects and their collections, to search, group and tidy up. */
export function AppsGalleryPage() {
  const { t } = useTranslator("home");
  const { apps } = useApps();
  const [view, setView] = useState<AppsView>("apps");
  const [search, setSearch] = useState("");
  /** The ids of the selected apps; null while a click opens an app. */
  const [selection, setSelection] = useState<ReadonlySet<number> | null>(null);
  const [openCollectionId, setOpenCollectionId] = useState<number | null>(null);
  // The button goes away once selecting starts and comes back when the selection is null again.
  const canSelect = view === "apps" && !selection && apps.length > 0;

  /** When the selecting ends, the focus returns to the button that began it. */
  const [hasJustSelected, setJustSelected] = useState(false);

  // The button is removed by the first call and mounted anew later; `autoFocus` acts on mounting,
  // so the flag has to be set by then. On the first visit it is false and the button takes no
  // focus.
  const startSelecting = () => {
    setSelection(noApps);
    setJustSelected(true);
  };
  // Clearing the flag keeps the "Select" button from pulling the focus off the tabs when the user
  // returns to the projects. Clearing the collection id makes the collections tab start with its
  // full list.
  const changeView = (next: AppsView) => {
    setView(next);
    setSearch("");
    setSelection(null);
    setJustSelected(false);
    setOpenCollectionId(null);
  };

  return (
    <Page width="full">
      <PageHeader
        back={<GoBackButton />}
        kicker={t("navigation.appsGallery.localWorkspace")}
        title={t("navigation.appsGallery.projects")}
        className="mb-3"
        actions={
          canSelect && (
            <Button
              autoFocus={hasJustSelected}
              data-testid="apps-gallery-select-button"
              onClick={startSelecting}
            >
              {t("navigation.appsGallery.select")}
            </Button>
          )
        }
      />
      <SearchField
        size="lg"
        placeholder={t(`navigation.appsGallery.searchIn.${view}`)}
        aria-label={t(`navigation.appsGallery.searchLabels.${view}`)}
        value={search}
        onValueChange={setSearch}
        className="mb-2 max-w-md"
      />
      <AppsViewTabs value={view} onChange={changeView}>
        <TabPanel value="apps">
          <ProjectsTab search={search} selection={selection} onSelectionChange={setSelection} />
        </TabPanel>
        <TabPanel value="collections">
          <CollectionsTab
            search={search}
            openId={openCollectionId}
            onOpenIdChange={setOpenCollectionId}
          />
        </TabPanel>
      </AppsViewTabs>
    </Page>
  );
}
