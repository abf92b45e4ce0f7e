/*
 * Shows a presentation read-only, with a toolbar, a strip of thumbnails and the current slide, or
 * as a slideshow over the whole window. The outer component reads the file into a tree and mounts
 * the inner one only once that has succeeded. The inner one holds the view state above both
 * layouts, so starting or leaving the slideshow keeps the slide and the zoom. Buttons, thumbnails
 * and keys set a wanted index, and everything drawn uses the bounded index derived from it.
 */
import { useQuery } from "@tanstack/react-query";
import {
  ChevronLeft,
  ChevronRight,
  NotebookText,
  PanelLeft,
  Play,
  Presentation,
  RotateCcw,
  ZoomIn,
  ZoomOut,
} from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { createPortal } from "react-dom";
import { clamp } from "#bridge/shared/clamp.ts";
import { type PresentationTree, slideSizeInEmu } from "#bridge/shared/office/presentation-tree.ts";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { ViewedFile } from "../../viewers/viewed-file.ts";
import { NotLoaded, parseOfficeFile } from "../office-file.tsx";
import { Toolbar, ToolbarGroup } from "../toolbar.tsx";
import { SlideStage } from "./slide-stage.tsx";
import { SlideThumbnail } from "./slide-thumbnail.tsx";

/** Fields, menus and trees beside the viewer need the arrow keys themselves. */
const usesArrowKeys = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  (target.isContentEditable ||
    target.closest("input,textarea,[role=menu],[role=listbox],[role=tree]"));

export default function PptxViewer(file: ViewedFile) {
  // With both times at zero a tree is stale at once and dropped when no viewer uses it, so opening
  // the file again parses it again.
  const { data: tree, error } = useQuery({
    queryKey: queryKeys.appFiles.officeEditor(file),
    queryFn: () => parseOfficeFile("pptx", file),
    staleTime: 0,
    gcTime: 0,
  });
  // The error is tested too because a failed reload can leave the former tree in `data`. The
  // message then replaces the slides, and the view state below starts anew after the next success.
  if (!tree || error) return <NotLoaded error={error} />;
  return <LoadedPresentation filePath={file.filePath} tree={tree} />;
}

function LoadedPresentation({ filePath, tree }: { filePath: string; tree: PresentationTree }) {
  const { t } = useTranslator("home");
  const { slides } = tree;
  const size = slideSizeInEmu(tree.size);
  // This may point past the end after a rewrite: with 7 wanted and 5 slides, index 4 is shown. It
  // is not corrected, so a deck that grows again shows the wanted slide unless the user has moved
  // meanwhile.
  const [wantedIndex, setIndex] = useState(0);
  // In percent of the fitted size. The buttons step by 15 between 30 and 250, and the lower bound
  // cuts the last step short: 40 goes to 30, from where zooming in gives 45.
  const [zoom, setZoom] = useState(100);
  const [showNotes, setShowNotes] = useState(false);
  const [showStrip, setShowStrip] = useState(true);
  const [isPresenting, setPresenting] = useState(false);
  // Is -1 for an empty deck. The index is then 0 and finds no slide, so the stage shows its
  // notice, the pager reads 0 / 0 and both of its buttons are disabled.
  const last = slides.length - 1;
  // The agent may rewrite the file with fewer slides.
  const index = Math.max(0, Math.min(wantedIndex, last));

  // An effect event sees the index and mode of the latest render, though the listener is added
  // only once.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    // The slideshow covers the window, so there the keys turn slides wherever the focus was left.
    if (last < 0 || (!isPresenting && usesArrowKeys(event.target))) return;
    if (event.key === "Escape") {
      setPresenting(false);
      setShowStrip(true);
    }
    const [next, previous] = [index + 1, index - 1];
    // Space turns the slide only in the slideshow; elsewhere it must still press a focused button.
    // Escape has no entry, so it ends at the check below.
    const wanted = {
      ArrowRight: next,
      PageDown: next,
      " ": isPresenting ? next : undefined,
      ArrowLeft: previous,
      PageUp: previous,
      Home: 0,
      End: last,
    }[event.key];
    if (wanted === undefined) return;
    // Otherwise the browser would also scroll the stage with the same key.
    event.preventDefault();
    // At the last of 5 slides the right arrow wants 5 and gets 4, so turning stops at the ends and
    // does not wrap round.
    setIndex(clamp(wanted, 0, last));
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handleKey(event);
    window.addEventListener("keydown", listener);
    return () => window.removeEventListener("keydown", listener);
  }, []);

  // Shared by both layouts. It steps from the bounded index, so the first click after the deck
  // shrank already has an effect.
  const pager = (
    <div className="flex items-center gap-0.5">
      <IconButton
        size="sm"
        label={t("files.office.previousSlide")}
        disabled={index <= 0}
        onClick={() => setIndex(index - 1)}
      >
        <ChevronLeft />
      </IconButton>
      <span className="text-small tabular-nums">
        {Math.min(index + 1, slides.length)} / {slides.length}
      </span>
      <IconButton
        size="sm"
        label={t("files.office.nextSlide")}
        disabled={index >= last}
        onClick={() => setIndex(index + 1)}
      >
        <ChevronRight />
      </IconButton>
    </div>
  );
  const shown = { slide: slides[index], size, number: index + 1, zoom };

  // The portal puts the slideshow under the body, out of reach of the pane's clipping and
  // stacking. This return must stay below the hooks, which have to run in the same order in either
  // mode.
  if (isPresenting)
    return createPortal(
      <div
        role="dialog"
        aria-label={t("files.office.slideshow")}
        className="fixed inset-0 z-50 flex bg-[#000]/95"
      >
        <SlideStage {...shown} padding={48} showNotes={false} />
        <div className="absolute bottom-2 left-1/2 flex -translate-x-1/2 items-center gap-1 rounded-3 border border-line-2 bg-raised p-1">
          {pager}
          <Button size="sm" variant="ghost" onClick={() => setPresenting(false)}>
            {t("files.office.exitEsc")}
          </Button>
        </div>
      </div>,
      document.body,
    );

  return (
    <div className="flex h-full min-w-0 flex-col bg-paper">
      <Toolbar>
        <ToolbarGroup className="flex-1 basis-thumb-md gap-1.5">
          <Presentation className="shrink-0 text-3 icon-14" />
          <span className="truncate font-mono text-code">{filePath}</span>
        </ToolbarGroup>
        <ToolbarGroup>
          <IconButton
            size="sm"
            label={t("files.office.zoomOut")}
            onClick={() => setZoom(Math.max(30, zoom - 15))}
          >
            <ZoomOut />
          </IconButton>
          <span className="text-small tabular-nums">{zoom}%</span>
          <IconButton
            size="sm"
            label={t("files.office.zoomIn")}
            onClick={() => setZoom(Math.min(250, zoom + 15))}
          >
            <ZoomIn />
          </IconButton>
          <IconButton size="sm" label={t("files.office.resetZoom100")} onClick={() => setZoom(100)}>
            <RotateCcw />
          </IconButton>
        </ToolbarGroup>
        <ToolbarGroup>{pager}</ToolbarGroup>
        <ToolbarGroup>
          <Tooltip text={t("files.office.toggleSpeakerNotes")}>
            <Button
              size="sm"
              variant="ghost"
              aria-pressed={showNotes}
              onClick={() => setShowNotes(!showNotes)}
            >
              <NotebookText />
              {t("files.office.notes")}
            </Button>
          </Tooltip>
          <Tooltip text={t("files.office.startSlideshowPresenterMode")}>
            <Button
              size="sm"
              variant="ghost"
              disabled={last < 0}
              onClick={() => setPresenting(true)}
            >
              <Play />
              {t("files.office.present")}
            </Button>
          </Tooltip>
          <IconButton
            size="sm"
            label={showStrip ? t("files.office.hideThumbnails") : t("files.office.showThumbnails")}
            onClick={() => setShowStrip(!showStrip)}
          >
            <PanelLeft />
          </IconButton>
        </ToolbarGroup>
      </Toolbar>
      <div className="flex min-h-0 flex-1 bg-sunken">
        {showStrip && (
          <nav
            aria-label={t("files.office.slides")}
            className="w-xs max-w-1/4 shrink-0 overflow-x-hidden overflow-y-auto border-r bg-paper p-1"
          >
            {slides.map((slide, at) => (
              <SlideThumbnail
                key={at}
                slide={slide}
                size={size}
                index={at}
                isCurrent={at === index}
                onClick={() => setIndex(at)}
              />
            ))}
          </nav>
        )}
        <SlideStage {...shown} padding={32} showNotes={showNotes} />
      </div>
    </div>
  );
}
