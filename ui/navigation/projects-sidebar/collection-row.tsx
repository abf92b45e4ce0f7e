/*
 * Draws a collection as a row that folds its apps in and out below itself. The open state lives in
 * the row, so collections open independently of each other.
 */
import { Folder } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import { Chevron } from "#ui/kit/chevron.tsx";
import { Collapse } from "#ui/kit/collapse.tsx";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { EmptyNote } from "#ui/shell/sidebar/group-label.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The children must be an array, because its length is both the count at the end of the row and
 * the test for the empty note.
 */
interface CollectionRowProps {
  collection: AppCollection;
  /** A row for each of its apps. */
  children: readonly ReactNode[];
}

/** A collection that opens in place. */
export function CollectionRow({ collection: { id, name }, children }: CollectionRowProps) {
  const { t } = useTranslator("home");
  // Closed at first, and again whenever the row is mounted anew, as nothing stores it.
  const [isOpen, setOpen] = useState(false);
  // Links the row to its panel for assistive technology; useId keeps it distinct for each row.
  const panelId = useId();
  return (
    <div data-testid={`sidebar-collection-${id}`}>
      <NavRow
        aria-expanded={isOpen}
        aria-controls={panelId}
        icon={
          <span className="flex items-center gap-2">
            <Chevron open={isOpen} className="icon-12" />
            <Folder />
          </span>
        }
        trailing={children.length}
        className="icon-14"
        onClick={() => setOpen(!isOpen)}
      >
        {name}
      </NavRow>
      <Collapse id={panelId} open={isOpen} className="pl-3">
        {children.length > 0 ? (
          children
        ) : (
          <EmptyNote>{t("navigation.projectsSidebar.empty")}</EmptyNote>
        )}
      </Collapse>
    </div>
  );
}
