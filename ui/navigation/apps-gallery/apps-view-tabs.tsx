/*
 * Renders the tab bar of the gallery from a fixed list and puts the panels given as children below
 * it. The chosen view belongs to the parent, which gets each change through `onChange`.
 */
import type { ReactNode } from "react";
import { Tab, TabList, Tabs } from "#ui/kit/tabs.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The page also builds translation keys from these values, so a further view needs its search
 * texts there and a panel with the same value.
 */
export type AppsView = "apps" | "collections";

/**
 * The order here is the order of the tabs.
 */
const appsViewTabList: readonly { key: AppsView; label: Phrase }[] = [
  { key: "apps", label: phrase("home:navigation.appsGallery.projects") },
  { key: "collections", label: phrase("home:navigation.appsGallery.collectionsLabel") },
];

interface AppsViewTabsProps {
  value: AppsView;
  onChange: (view: AppsView) => void;
  /** A `TabPanel` for each view. */
  children: ReactNode;
}

export function AppsViewTabs({ value, onChange, children }: AppsViewTabsProps) {
  const { t } = useTranslator("home");
  return (
    <Tabs value={value} onValueChange={onChange}>
      <TabList aria-label={t("navigation.appsGallery.appsView")} data-testid="apps-view-tabs">
        {appsViewTabList.map(({ key, label }) => (
          <Tab key={key} value={key} data-testid={`apps-view-tab-${key}`}>
            {t(label)}
          </Tab>
        ))}
      </TabList>
      {children}
    </Tabs>
  );
}
