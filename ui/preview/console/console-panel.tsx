/*
 * Shows the log of the previewed app below a bar of filters. Entries come from the shared console
 * store, pass through the filters and reach the list, sorted by time. The filters are kept here
 * because the bar edits them and the list depends on them.
 */
import { useMutation } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { lazy, Suspense, useMemo, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useElementSize } from "#ui/kit/use-element-size.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { usePreviewConsoleEntries } from "#ui/shared/app-run/state-hooks.ts";
import { useDebouncedValue } from "#ui/base/hooks/use-debounced-value.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { previewedAppIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ConsoleFilterBar } from "./filter-bar.tsx";
import { filterEntries, listSources, noFilters } from "./filters.ts";

/**
 * Loaded at its first rendering; the Suspense around it has no fallback, so its place stays empty
 * until then.
 */
const ConsoleList = lazy(() => import("./console-list.tsx"));

/** A lower panel leaves all its room to the entries. */
const minHeightForFilters = 150;

/** What the selected app's server and page have logged, and the page's requests. */
export function ConsolePanel() {
  const { t } = useTranslator("home");
  const appId = useAtomValue(previewedAppIdAtom);
  const { previewConsole } = useAppRunRemoteManager();
  const { settings } = useSettings();
  const entries = usePreviewConsoleEntries(appId);
  const [filters, setFilters] = useState(noFilters);
  const shown = useMemo(() => filterEntries(entries, filters), [entries, filters]);
  // Taken from the unfiltered entries, so that choosing one source does not remove the others from
  // the menu.
  const sources = useMemo(() => listSources(entries), [entries]);
  const [height, boxRef] = useElementSize("clientHeight");
  // A height of 0 does not count as low; 150 does, and 151 does not.
  const isLow = useDebouncedValue(height > 0 && height <= minHeightForFilters, 300);
  const clearLogs = useMutation({
    mutationFn: (id: number) => ipcClient.misc.clearLogs({ appId: id }),
    // Clears the window's copy only once the host has cleared its own. The id is the one from the
    // click, even if another app has been selected meanwhile.
    onSuccess: (_result, id) => previewConsole.clear(id),
    onError: (error) => showError(error.message || t("preview.console.failedClearLogs")),
  });

  // The app id is the list's key, so another app gets a new list without the old expanded rows and
  // scroll state, while the filters stay.
  return (
    <div ref={boxRef} className="flex min-h-0 flex-1 flex-col">
      {!isLow && (
        <ConsoleFilterBar
          filters={filters}
          onFiltersChange={setFilters}
          sources={sources}
          shownCount={shown.length}
          onClearLogs={() => appId !== null && clearLogs.mutate(appId)}
        />
      )}
      <Suspense>
        <ConsoleList
          key={appId}
          entries={shown}
          showsType={filters.type === "all"}
          isVirtual={!settings?.isTestMode}
        />
      </Suspense>
    </div>
  );
}
