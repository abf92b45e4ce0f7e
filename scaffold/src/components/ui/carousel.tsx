/*
 * Builds a slide carousel on Embla. Carousel owns the Embla instance and passes its ref, its
 * scroll functions and the two "can scroll" flags down through context. CarouselContent attaches
 * the ref, which is what brings the instance to life, and the arrow buttons read the flags and
 * call the functions. Embla's events flow back into React state, so the buttons follow drags and
 * key presses too.
 */
import {
  createContext,
  useContext,
  useEffect,
  useState,
  type ComponentProps,
  type KeyboardEvent,
} from "react";
import useEmblaCarousel from "embla-carousel-react";
import { ArrowLeft, ArrowRight } from "lucide-react";
import { Button } from "@/components/ui/button";
import { cn } from "@/lib/utils";

type EmblaParameters = Parameters<typeof useEmblaCarousel>;
/**
 * Includes undefined, since the hook has no instance until the element behind the ref is mounted.
 */
type CarouselApi = ReturnType<typeof useEmblaCarousel>[1];

interface CarouselProps {
  opts?: EmblaParameters[0];
  plugins?: EmblaParameters[1];
  orientation?: "horizontal" | "vertical";
  /** Receives the carousel's own interface, to follow or to steer it. */
  setApi?: (api: CarouselApi) => void;
}

interface CarouselState {
  carouselRef: ReturnType<typeof useEmblaCarousel>[0];
  api: CarouselApi;
  orientation: "horizontal" | "vertical";
  scrollPrev: () => void;
  scrollNext: () => void;
  canScrollPrev: boolean;
  canScrollNext: boolean;
}

const CarouselContext = createContext<CarouselState | null>(null);

/**
 * Throws outside a Carousel, so the parts fail with a clear message instead of on a null context.
 */
function useCarousel() {
  const carousel = useContext(CarouselContext);
  if (!carousel) throw new Error("useCarousel must be used within a <Carousel />");
  return carousel;
}

function Carousel({
  orientation = "horizontal",
  opts,
  setApi,
  plugins,
  className,
  ...props
}: ComponentProps<"div"> & CarouselProps) {
  // The axis comes after the spread, so orientation wins over an axis in opts and agrees with the
  // classes that the parts choose from it.
  const [carouselRef, api] = useEmblaCarousel(
    { ...opts, axis: orientation === "horizontal" ? "x" : "y" },
    plugins,
  );
  // Both flags start false, which keeps the arrow buttons disabled until Embla is ready.
  const [canScroll, setCanScroll] = useState({ prev: false, next: false });
  const scrollPrev = () => api?.scrollPrev();
  const scrollNext = () => api?.scrollNext();

  // Runs again when setApi changes identity; a function written inline by the parent is therefore
  // called after each of the parent's renders.
  useEffect(() => {
    if (api) setApi?.(api);
  }, [api, setApi]);

  useEffect(() => {
    if (!api) return;
    const update = () => setCanScroll({ prev: api.canScrollPrev(), next: api.canScrollNext() });
    // The events report later changes only, so the first state has to be read by hand.
    update();
    api.on("reInit", update).on("select", update);
    // Removes the same function that was added, as off matches by identity. The void drops the
    // instance that off returns, because a cleanup is typed to return nothing.
    return () => void api.off("reInit", update).off("select", update);
  }, [api]);

  const scrollByKey = (event: KeyboardEvent) => {
    // Any other key finds no entry and passes through untouched. The left and right arrows serve
    // both orientations.
    const scroll = { ArrowLeft: scrollPrev, ArrowRight: scrollNext }[event.key];
    if (!scroll) return;
    event.preventDefault();
    scroll();
  };

  // The handler listens in the capture phase, so it sees a key before the elements inside the
  // slides do. A caller's own onKeyDownCapture replaces it, because props are spread last.
  return (
    <CarouselContext
      value={{
        carouselRef,
        api,
        orientation,
        scrollPrev,
        scrollNext,
        canScrollPrev: canScroll.prev,
        canScrollNext: canScroll.next,
      }}
    >
      <div
        role="region"
        aria-roledescription="carousel"
        onKeyDownCapture={scrollByKey}
        className={cn("relative", className)}
        {...props}
      />
    </CarouselContext>
  );
}

/**
 * Embla needs two elements: the outer one clips and carries the ref, the inner one is the moving
 * track and takes the caller's props. The track's -ml-4 cancels the pl-4 of the first slide, so
 * gaps show only between slides.
 */
function CarouselContent({ className, ...props }: ComponentProps<"div">) {
  const { carouselRef, orientation } = useCarousel();
  return (
    <div ref={carouselRef} className="overflow-hidden">
      <div
        className={cn("flex", orientation === "horizontal" ? "-ml-4" : "-mt-4 flex-col", className)}
        {...props}
      />
    </div>
  );
}

/**
 * basis-full shows one slide at a time; a className such as basis-1/3 shows three.
 */
function CarouselItem({ className, ...props }: ComponentProps<"div">) {
  const { orientation } = useCarousel();
  return (
    <div
      role="group"
      aria-roledescription="slide"
      className={cn(
        "min-w-0 shrink-0 grow-0 basis-full",
        orientation === "horizontal" ? "pl-4" : "pt-4",
        className,
      )}
      {...props}
    />
  );
}

/**
 * Sits outside the frame: its left edge is 3rem out and it is 2rem wide, which leaves a gap of
 * 1rem. In a vertical carousel the quarter turn makes the left arrow point up. A passed onClick or
 * disabled replaces the one given here.
 */
function CarouselPrevious({
  className,
  variant = "outline",
  size = "icon",
  ...props
}: ComponentProps<typeof Button>) {
  const { orientation, scrollPrev, canScrollPrev } = useCarousel();
  return (
    <Button
      variant={variant}
      size={size}
      className={cn(
        "absolute size-8 rounded-full",
        orientation === "horizontal"
          ? "-left-12 top-1/2 -translate-y-1/2"
          : "-top-12 left-1/2 -translate-x-1/2 rotate-90",
        className,
      )}
      disabled={!canScrollPrev}
      onClick={scrollPrev}
      {...props}
    >
      <ArrowLeft />
      <span className="sr-only">Previous slide</span>
    </Button>
  );
}

/**
 * Mirrors CarouselPrevious on the far side; the same quarter turn makes the right arrow point
 * down.
 */
function CarouselNext({
  className,
  variant = "outline",
  size = "icon",
  ...props
}: ComponentProps<typeof Button>) {
  const { orientation, scrollNext, canScrollNext } = useCarousel();
  return (
    <Button
      variant={variant}
      size={size}
      className={cn(
        "absolute size-8 rounded-full",
        orientation === "horizontal"
          ? "-right-12 top-1/2 -translate-y-1/2"
          : "-bottom-12 left-1/2 -translate-x-1/2 rotate-90",
        className,
      )}
      disabled={!canScrollNext}
      onClick={scrollNext}
      {...props}
    >
      <ArrowRight />
      <span className="sr-only">Next slide</span>
    </Button>
  );
}

export {
  type CarouselApi,
  Carousel,
  CarouselContent,
  CarouselItem,
  CarouselPrevious,
  CarouselNext,
};
