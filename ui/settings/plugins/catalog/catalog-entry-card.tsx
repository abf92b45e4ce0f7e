import type { McpCatalogEntry } from "#bridge/contracts/mcp.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Status } from "#ui/kit/status.tsx";
import { catalogEntrySourceLabel, type EntryStatus } from "./entries.ts";

const statusLabels = {
  connecting: <Status variant="busy">Connecting…</Status>,
  "needs-connect": <Status variant="warn">Not connected</Status>,
  added: <Status variant="ok">Added</Status>,
};

interface CatalogEntryCardProps {
  entry: McpCatalogEntry;
  status: EntryStatus;
  isAdding: boolean;
  onAdd: (entry: McpCatalogEntry) => void;
}

export function CatalogEntryCard({ entry, status, isAdding, onAdd }: CatalogEntryCardProps) {
  return (
    <Card data-testid="catalog-card" className="flex flex-col gap-1 p-3">
      <div className="flex items-center gap-2">
        <span className="truncate font-medium">{entry.name}</span>
        {entry.transport === "stdio" ? <Badge>Local</Badge> : entry.oauth && <Badge>OAuth</Badge>}
      </div>
      {entry.description && <div className="truncate text-small text-2">{entry.description}</div>}
      <div className="mt-auto flex h-slim items-center justify-between gap-2">
        <span className="truncate text-small text-3">{catalogEntrySourceLabel(entry)}</span>
        {status === "not-added" ? (
          <Button size="sm" disabled={isAdding} onClick={() => onAdd(entry)}>
            {isAdding ? "Adding…" : "Add"}
          </Button>
        ) : (
          statusLabels[status]
        )}
      </div>
    </Card>
  );
}
