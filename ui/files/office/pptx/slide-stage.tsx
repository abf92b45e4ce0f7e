/*
 * Shows one slide as large as the free room allows, times the zoom, with the speaker notes below
 * it on request. Two nested wrappers measure width and height, the scale follows from them, and
 * the box inside scrolls when the result is larger than the pane.
 */
import type { Slide } from "#bridge/shared/office/presentation-tree.ts";
import { clamp } from "#bridge/shared/clamp.ts";
import { useElementSize } from "#ui/kit/use-element-size.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PaneNotice } from "../../pane-notice.tsx";
import { canvasHeight, canvasWidth, ScaledSlide, type SlideExtent } from "./slide-canvas.tsx";

/**
 * Pixels set aside for the notes when fitting; longer notes make the stage scroll.
 */
const notesHeight = 140;

interface SlideStageProps {
  slide?: Slide;
  size: SlideExtent;
  /**
   * Counts from 1. It is also the slide's key, so another slide mounts afresh and its texts are
   * measured again.
   */
  number: number;
  /** In percent of the size that fits. */
  zoom: number;
  padding: number;
  showNotes: boolean;
}

export function SlideStage({ slide, size, number, zoom, padding, showNotes }: SlideStageProps) {
  const { t } = useTranslator("home");
  const [width, measureWidth] = useElementSize("clientWidth");
  const [height, measureHeight] = useElementSize("clientHeight");
  if (!slide)
    return <PaneNotice className="flex-1">{t("files.office.presentationNoSlides")}</PaneNotice>;

  const freeWidth = Math.max(width - 2 * padding, 80);
  const freeHeight = Math.max(height - 2 * padding - (showNotes ? notesHeight : 0), 80);
  // A pane of 1024 by 668 with padding 32 leaves 960 by 604, so a slide 540 high fits at 1. With
  // notes 464 remain, which gives about 0.86. Until both sizes are measured, 0.8 stands in.
  const fit =
    width && height ? Math.min(freeWidth / canvasWidth, freeHeight / canvasHeight(size)) : 0.8;
  const scale = Math.max(0.1, (fit * zoom) / 100);
  return (
    // Measured around the scrolling box, so that a scroll bar does not change the scale.
    <div ref={measureWidth} className="min-w-0 flex-1">
      <div ref={measureHeight} className="h-full">
        <div data-testid="slide-stage" className="flex h-full overflow-auto">
          <div className="m-auto flex flex-col items-center gap-3" style={{ padding }}>
            <ScaledSlide key={number} slide={slide} size={size} scale={scale} />
            {showNotes && (
              <section
                className="rounded-2 border bg-paper p-3 text-small"
                style={{ width: clamp(canvasWidth * scale, Math.min(320, freeWidth), 800) }}
              >
                <h2 className="mb-1 font-semibold">
                  {t("files.office.speakerNotesSlide", { number })}
                </h2>
                <p className="whitespace-pre-wrap text-2 italic">
                  {slide.notes || t("files.office.noPresenterNotesRecorded")}
                </p>
              </section>
            )}
          </div>
        </div>
      </div>
    </div>
  );
}
