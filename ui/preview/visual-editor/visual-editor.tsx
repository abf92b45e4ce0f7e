/*
 * Shows the toolbar over the preview and carries its changes to the page and to the pending edits.
 * VisualEditor waits for a picked component, its coordinates and its analysis, then mounts a panel
 * for that instance. The panel asks the page for the component's styles and lays what the user
 * typed over the measured values. A change is posted to the page at once and recorded under the
 * component's key, so a pending edit can be shown again when the panel mounts.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { X } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import type { ComponentAnalysis, VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import type { SelectedComponent } from "#bridge/shared/chat-turns/request.ts";
import type { ComponentBox } from "#bridge/shared/preview-page/messages.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useElementSize } from "#ui/kit/use-element-size.ts";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import {
  pendingVisualEditsAtom,
  recordVisualEditAtom,
  visualEditingComponentAtom,
  visualEditingCoordinatesAtom,
  visualEditKey,
} from "#ui/shared/preview/state.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ImageSwapDialog } from "./image-swap-dialog.tsx";
import { StyleTools } from "./style-tools.tsx";
import {
  initialStyleValues,
  mergeStyles,
  type StyleName,
  type StyleValues,
  toStyleEdit,
  toStyleValues,
} from "./style-values.ts";
import { editOf, useComponentPicks } from "./use-component-picks.ts";

/** Follows the picks in the page, and shows a toolbar below the component picked last. */
export function VisualEditor({ appId }: { appId: number }) {
  const { analysis, deselect } = useComponentPicks(appId);
  const component = useAtomValue(visualEditingComponentAtom);
  const coordinates = useAtomValue(visualEditingCoordinatesAtom);
  if (!component || !coordinates || !analysis) return null;
  // The key gives another instance a new panel, so measured and typed values do not carry over.
  // The component id serves where there is no runtime id.
  return (
    <VisualEditorPanel
      key={component.runtimeId ?? component.id}
      component={component}
      coordinates={coordinates}
      analysis={analysis}
      onDeselect={() => deselect(component.id)}
    />
  );
}

interface VisualEditorPanelProps {
  component: SelectedComponent;
  coordinates: ComponentBox;
  analysis: ComponentAnalysis;
  onDeselect(): void;
}

/** The height of the toolbar with a gap at both sides. */
const toolbarSpace = 46;

/** Each change shows in the page at once, and waits as a pending edit until the user saves. */
function VisualEditorPanel({
  component,
  coordinates,
  analysis,
  onDeselect,
}: VisualEditorPanelProps) {
  const { t } = useTranslator("home");
  const { id: elementId, runtimeId } = component;
  // The height of the overlay, which decides whether the toolbar fits below the component.
  const [room, measureRoom] = useElementSize("clientHeight");
  const post = usePostToPreviewPage();
  const edited = editOf(component, analysis);
  const pending = useAtomValue(pendingVisualEditsAtom).get(visualEditKey(edited));
  const record = useSetAtom(recordVisualEditAtom);
  // Holds the initial values until the page has answered with its styles.
  const [measured, setMeasured] = useState(initialStyleValues);
  // The page may measure in the middle of a number, when the mouse leaves the component.
  const [typed, setTyped] = useState<Partial<StyleValues>>({});

  usePreviewPageMessages({
    "velkrin-studio-component-styles": ({ data }) => setMeasured(toStyleValues(data)),
  });
  // A page that was loaded anew has lost what is not saved.
  const showPendingEdit = useEffectEvent(() => {
    // Being an effect event, this reads the latest pending edit without making the effect below
    // run again at every change.
    if (!pending) return;
    const { styles, imageSrc, imageUpload } = pending;
    const target = { elementId, runtimeId };
    post({ type: "modify-velkrin-studio-component-styles", data: { ...target, styles } });
    // An uploaded picture is shown from its data, not from the path under /images/ that the edit
    // records.
    const src = imageUpload?.base64Data ?? imageSrc;
    if (src) post({ type: "modify-velkrin-studio-image-src", data: { ...target, src } });
  });
  useEffect(() => {
    // The pending edit is posted before the styles are requested, so that the page measures the
    // component with the edit applied.
    showPendingEdit();
    post({ type: "get-velkrin-studio-component-styles", data: { elementId, runtimeId } });
  }, [post, elementId, runtimeId]);
  useEffect(() => post({ type: "update-component-coordinates", coordinates }), [post, coordinates]);

  const applyStyleEdit = (name: StyleName, value: string) => {
    // The new state arrives with the next render, so the rest of this function works with the
    // local copy.
    const edits = { ...typed, [name]: value };
    setTyped(edits);
    // Typed values win over measured ones, and so do those that an edit brings along: after typing
    // a border width of 2, a new colour is sent with 2px.
    const styles = toStyleEdit(name, { ...measured, ...edits });
    // A half-typed value stays visible in its field, while the page and the pending edit keep what
    // they had.
    if (!styles) return;
    post({
      type: "modify-velkrin-studio-component-styles",
      data: { elementId, runtimeId, styles },
    });
    post({ type: "update-velkrin-studio-overlay-positions" });
    // The page gets just the new edit, but the record gets the styles merged with the earlier
    // ones, so that previous changes to this component are kept.
    record({ ...edited, styles: mergeStyles(pending?.styles ?? {}, styles) });
  };
  const swapComponentImage = (
    imageSrc: string,
    imageUpload?: VisualEditingChange["imageUpload"],
  ) => {
    // The page receives the data of an upload for display, while the record keeps the path and the
    // upload apart.
    const src = imageUpload?.base64Data ?? imageSrc;
    post({ type: "modify-velkrin-studio-image-src", data: { elementId, runtimeId, src } });
    record({ ...edited, imageSrc, imageUpload });
  };

  const { top, left, height } = coordinates;
  // With top 300, height 100 and a room of 420, the bottom is 400; 400 + 46 exceeds 420 and 300
  // leaves space above, so the toolbar goes above, after a spacer of 254. With top 20 it would
  // stay below, as 20 is less than 46.
  const bottom = top + height;
  // Where it finds no room below, it would cover the text that is being typed.
  const isAbove = bottom + toolbarSpace > room && top >= toolbarSpace;
  // The overlay lets the mouse through to the page, and the toolbar alone takes it back. A
  // dynamically styled component gets a notice in place of the style and image tools. A pending
  // image source takes precedence over the analysed one and removes the warning about a dynamic
  // image.
  return (
    // Shrinking spacers keep the toolbar in view when the component reaches beyond an edge.
    <div ref={measureRoom} className="pointer-events-none absolute inset-0 flex flex-col p-1">
      <div style={{ height: isAbove ? top - toolbarSpace : Math.max(0, bottom) }} />
      <div className="flex shrink-0">
        <div style={{ width: Math.max(0, left - 4) }} />
        <div
          role="toolbar"
          aria-label={t("chat:visualEditor")}
          className="pointer-events-auto flex shrink-0 items-center gap-0.5 rounded-3 border border-line-2 bg-raised p-1 shadow-menu"
        >
          <IconButton label={t("preview.visualEditing.deselectComponent")} onClick={onDeselect}>
            <X />
          </IconButton>
          {analysis.isDynamic ? (
            <span className="px-1 text-small text-2">
              {t("preview.visualEditing.styledDynamically")}
            </span>
          ) : (
            <StyleTools
              values={{ ...measured, ...typed }}
              hasStaticText={analysis.hasStaticText}
              onChange={applyStyleEdit}
            />
          )}
          {!analysis.isDynamic && analysis.hasImage && (
            <ImageSwapDialog
              currentSrc={pending?.imageSrc ?? analysis.imageSrc ?? ""}
              isDynamicImage={analysis.isDynamicImage === true && !pending?.imageSrc}
              onSwap={swapComponentImage}
            />
          )}
        </div>
      </div>
    </div>
  );
}
