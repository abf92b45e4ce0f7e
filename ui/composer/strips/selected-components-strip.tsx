/*
 * Lists the components held in the selection atom and lets the user drop one or all of them. The
 * strip only reads the atom; changes go through usePreviewSelection. Under each name stands the
 * file and line, which ComponentPlace works out from the current content of the file in the
 * selected app.
 */
import { useAtomValue } from "jotai";
import { SquareDashedMousePointer, X } from "lucide-react";
import type { SelectedComponent } from "#bridge/shared/chat-turns/request.ts";
import { findMarkedLine } from "#bridge/shared/preview-page/element-mark.ts";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useAppFileContent } from "#ui/base/data/use-app-file-content.ts";
import { selectedComponentsAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { usePreviewSelection } from "../chat/use-preview-selection.ts";

/** The components that were picked in the preview and go with the next prompt. */
export function SelectedComponentsStrip() {
  const { t } = useTranslator("chat");
  const components = useAtomValue(selectedComponentsAtom);
  const selection = usePreviewSelection();
  if (components.length === 0) return null;
  // Components are identified by their position: the index is both the React key and what deselect
  // receives, so the list must be drawn in the order of the atom, without sorting or filtering.
  return (
    <section
      data-testid="selected-component-display"
      className="max-h-[180px] overflow-y-auto py-1 pr-2 pl-3 text-small"
    >
      <header className="flex flex-wrap items-center justify-between">
        <h2 className="font-medium text-2">
          {t("composer.strips.selectedComponents", { count: components.length })}
        </h2>
        <Tooltip side="top" text={t("composer.strips.clearAllSelectedComponents")}>
          <Button size="sm" variant="ghost" onClick={selection.clear}>
            {t("common:clearAll")}
          </Button>
        </Tooltip>
      </header>
      <ul>
        {components.map((component, index) => (
          <li key={index} className="flex items-center gap-2 py-0.5 icon-14">
            <SquareDashedMousePointer className="text-accent" />
            <span className="min-w-0 flex-1 *:block *:truncate">
              <span title={component.name} className="font-medium">
                {component.name}
              </span>
              <ComponentPlace component={component} />
            </span>
            <IconButton
              size="sm"
              label={t("deselectComponent")}
              onClick={() => selection.deselect(index)}
            >
              <X />
            </IconButton>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** Follows the component when somebody writes lines above it. */
function ComponentPlace({ component }: { component: SelectedComponent }) {
  const { relativePath, lineNumber, mark } = component;
  const { content } = useAppFileContent(useAtomValue(selectedAppIdAtom), relativePath);
  // The mark is looked up only when there is content to search. Without a mark, or while content
  // is null, the line number stored with the component is used.
  const line = content !== null && mark ? findMarkedLine(content, mark) : lineNumber;
  const place = line === null ? relativePath : `${relativePath}:${line}`;
  return (
    <code title={place} className="text-micro text-3">
      {place}
    </code>
  );
}
