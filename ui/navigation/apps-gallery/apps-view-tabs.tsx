import type { ReactNode } from "react";
import { Tab, TabList, Tabs } from "#ui/kit/tabs.tsx";

export type AppsView = "apps" | "collections";

const appsViewTabList: readonly { key: AppsView; label: string }[] = [
  { key: "apps", label: "Projects" },
  { key: "collections", label: "Collections" },
];

interface AppsViewTabsProps {
  value: AppsView;
  onChange: (view: AppsView) => void;
  /** A `TabPanel` for each view. */
  children: ReactNode;
}

export function AppsViewTabs({ value, onChange, children }: AppsViewTabsProps) {
  return (
    <Tabs value={value} onValueChange={onChange}>
      <TabList aria-label="Apps view" data-testid="apps-view-tabs">
        {appsViewTabList.map(({ key, label }) => (
          <Tab key={key} value={key} data-testid={`apps-view-tab-${key}`}>
            {label}
          </Tab>
        ))}
      </TabList>
      {children}
    </Tabs>
  );
}
