/*
 * Draws one entry of the slide strip: a button with a small live rendering of the slide, scaled to
 * the measured width, and its number below. The rendering is hidden from assistive technology, so
 * the button is named by its label and not by all the text on the slide.
 */
import type { Slide } from "#bridge/shared/office/presentation-tree.ts";
import { cn } from "#ui/kit/cn.ts";
import { useElementSize } from "#ui/kit/use-element-size.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { canvasWidth, ScaledSlide, type SlideExtent } from "./slide-canvas.tsx";

interface SlideThumbnailProps {
  slide: Slide;
  size: SlideExtent;
  index: number;
  isCurrent: boolean;
  onClick: () => void;
}

export function SlideThumbnail({ slide, size, index, isCurrent, onClick }: SlideThumbnailProps) {
  const { t } = useTranslator("home");
  // A width of 192 gives a scale of 0.2. Before measuring it is 0, and the fallback of 0.16 keeps
  // the slide visible.
  const [width, measure] = useElementSize("clientWidth");
  return (
    <button
      aria-current={isCurrent}
      className="block w-full rounded-2 p-1.5 hover:bg-hover"
      onClick={onClick}
    >
      <div
        ref={measure}
        aria-hidden
        className={cn("pointer-events-none", isCurrent && "outline-2 outline-accent")}
      >
        <ScaledSlide slide={slide} size={size} scale={width / canvasWidth || 0.16} />
      </div>
      <div className="mt-1 flex flex-wrap justify-between gap-x-1 text-micro text-2">
        {t("files.office.slide", { value: index + 1 })}
        {isCurrent && <span className="text-accent">{t("files.office.active")}</span>}
      </div>
    </button>
  );
}
