/*
 * Shows one catalog entry with its name, kind, description and source, and at the bottom either an
 * add button or its present state. The card decides nothing itself: the parent passes in the
 * status and whether an addition is running, and receives the entry back through `onAdd`.
 */
import type { McpCatalogEntry } from "#bridge/contracts/mcp.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Status } from "#ui/kit/status.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { catalogEntrySourceLabel, type EntryStatus } from "./entries.ts";

/**
 * "not-added" is missing on purpose, as the card shows a button in that case. A new `EntryStatus`
 * needs a line here, or the lookup below no longer type-checks.
 */
const statuses = {
  connecting: { variant: "busy", label: phrase("settings:plugins.connecting") },
  "needs-connect": { variant: "warn", label: phrase("settings:plugins.notConnected") },
  added: { variant: "ok", label: phrase("settings:plugins.added2") },
} as const;

interface CatalogEntryCardProps {
  entry: McpCatalogEntry;
  status: EntryStatus;
  /**
   * Separate from `status`, which stays "not-added" until the server appears in the list. While it
   * is true the button is disabled, so a second click can't add the entry twice.
   */
  isAdding: boolean;
  onAdd: (entry: McpCatalogEntry) => void;
}

export function CatalogEntryCard({ entry, status, isAdding, onAdd }: CatalogEntryCardProps) {
  const { t } = useTranslator("settings");
  // A stdio entry is marked as local. Another one gets the OAuth badge as soon as it has an
  // `oauth` object, even if OAuth is optional for it. `mt-auto` keeps the bottom line aligned
  // across cards of different height.
  return (
    <Card data-testid="catalog-card" className="flex flex-col gap-1 p-3">
      <div className="flex items-center gap-2">
        <span className="truncate font-medium">{entry.name}</span>
        {entry.transport === "stdio" ? (
          <Badge>{t("plugins.local")}</Badge>
        ) : (
          entry.oauth && <Badge>OAuth</Badge>
        )}
      </div>
      {entry.description && <div className="truncate text-small text-2">{entry.description}</div>}
      <div className="mt-auto flex h-slim items-center justify-between gap-2">
        <span className="truncate text-small text-3">{catalogEntrySourceLabel(entry)}</span>
        {status === "not-added" ? (
          <Button size="sm" disabled={isAdding} onClick={() => onAdd(entry)}>
            {isAdding ? t("plugins.adding") : t("common:add")}
          </Button>
        ) : (
          <Status variant={statuses[status].variant}>{t(statuses[status].label)}</Status>
        )}
      </div>
    </Card>
  );
}
