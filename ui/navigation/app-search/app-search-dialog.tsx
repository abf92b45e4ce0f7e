/*
 * Feeds the shared search dialog with apps: the typed text becomes a query, the query gives hits,
 * and the hits become entries with a title and, where there is one, the chat message or chat title
 * that matched. Choosing an entry hands its id to `onSelectApp`.
 */
import type { AppSearchHit } from "#bridge/contracts/app.ts";
import { useSearchApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SearchDialog } from "../search/search-dialog.tsx";
import { useSearchText } from "../search/use-search-text.ts";

interface AppSearchDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onSelectApp: (appId: number) => void;
  /** Shown while nothing is typed. */
  allApps: readonly AppSearchHit[];
  disableShortcut?: boolean;
}

/** Finds an app by its name or by what was said in its chats. */
export function AppSearchDialog({ onSelectApp, allApps, ...dialog }: AppSearchDialogProps) {
  const { t } = useTranslator("home");
  // `query` can lag behind `text.typed`; while they differ, the hits belong to older text and the
  // dialog shows that it is searching.
  const { query, text } = useSearchText();
  const { apps: hits, loading } = useSearchApps(query);
  const apps = query.trim() ? hits : allApps;
  return (
    <SearchDialog
      {...dialog}
      {...text}
      isSearching={loading || query !== text.typed}
      placeholder={t("navigation.appSearch.searchApps")}
      heading={t("navigation.appSearch.apps")}
      entries={apps.map((app) => ({
        id: app.id,
        title: app.name,
        content: app.matchedChatMessage ?? app.matchedChatTitle,
      }))}
      onSelect={onSelectApp}
    />
  );
}
