import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { SearchField } from "#ui/kit/search-field.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#ui/kit/tabs.tsx";
import { GoBackButton } from "#ui/shell/sidebar/go-back-button.tsx";
import { useApps } from "../data/use-apps.ts";
import { CollectionsTab } from "./collections-tab.tsx";
import { ProjectsTab } from "./projects-tab.tsx";

type ViewKey = "apps" | "collections";

const appsViewTabList: readonly { key: ViewKey; label: string; search: string }[] = [
  { key: "apps", label: "Projects", search: "Search apps" },
  { key: "collections", label: "Collections", search: "Search collections" },
];

const noApps: ReadonlySet<number> = new Set();

/** All projects and their collections, to search, group and tidy up. */
export function AppsGalleryPage() {
  const { apps } = useApps();
  const [view, setView] = useState<ViewKey>("apps");
  const [search, setSearch] = useState("");
  /** The ids of the selected apps; null while a click opens an app. */
  const [selection, setSelection] = useState<ReadonlySet<number> | null>(null);
  const [openCollectionId, setOpenCollectionId] = useState<number | null>(null);
  const searchLabel = appsViewTabList.find(({ key }) => key === view)?.search;

  const changeView = (next: ViewKey) => {
    setView(next);
    setSearch("");
    setSelection(null);
    setOpenCollectionId(null);
  };

  return (
    <Page width="full">
      <PageHeader
        back={<GoBackButton />}
        kicker="Local workspace"
        title="Projects"
        className="mb-3"
        actions={
          view === "apps" &&
          !selection &&
          apps.length > 0 && (
            <Button data-testid="apps-gallery-select-button" onClick={() => setSelection(noApps)}>
              Select
            </Button>
          )
        }
      />
      <SearchField
        size="lg"
        placeholder={`${searchLabel}...`}
        aria-label={searchLabel}
        value={search}
        onValueChange={setSearch}
        className="mb-2 max-w-md"
      />
      <Tabs value={view} onValueChange={changeView}>
        <TabList aria-label="Apps view" data-testid="apps-view-tabs">
          {appsViewTabList.map(({ key, label }) => (
            <Tab key={key} value={key} data-testid={`apps-view-tab-${key}`}>
              {label}
            </Tab>
          ))}
        </TabList>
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
      </Tabs>
    </Page>
  );
}
