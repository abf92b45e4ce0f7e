import {
  createContext,
  use,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { cn } from "./cn.ts";

/** How far above and below the visible area content is rendered. */
const margin = "1000px 0px 500px";

const listeners = new WeakMap<Element, (entry: IntersectionObserverEntry) => void>();
let observer: IntersectionObserver | undefined;

function observe(element: Element, listener: (entry: IntersectionObserverEntry) => void) {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const entry of entries) listeners.get(entry.target)?.(entry);
    },
    { rootMargin: margin, scrollMargin: margin },
  );
  listeners.set(element, listener);
  observer.observe(element);
  return () => observer?.unobserve(element);
}

/** True around content that must be in the page as a whole, such as text that offsets point into. */
export const EagerMounting = createContext(false);

interface LazyMountProps {
  /** In pixels: the room to keep until the content has been rendered once. */
  estimateHeight: () => number;
  /** Renders the content wherever it is. */
  eager?: boolean;
  /** Receives the content's height whenever it changes. */
  onMeasure?: (height: number) => void;
  children: ReactNode;
}

/**
 * Renders its content only near the visible area, and keeps its room elsewhere. The browser's scroll
 * anchoring holds the view still when an estimate above it turns out wrong.
 */
export function LazyMount({ estimateHeight, eager = false, onMeasure, children }: LazyMountProps) {
  const ref = useRef<HTMLDivElement>(null);
  const [{ isNear, height }, setPlace] = useState(() => ({
    isNear: eager,
    height: estimateHeight(),
  }));
  const isShown = use(EagerMounting) || eager || isNear;

  useEffect(() => {
    const element = ref.current;
    if (!element) return undefined;
    return observe(element, ({ isIntersecting, boundingClientRect }) => {
      // What the user is working in stays.
      const stays = isIntersecting || element.contains(document.activeElement);
      const { height: measured } = boundingClientRect;
      // The first report mostly tells nothing new, and a page has many of these.
      setPlace((last) =>
        last.isNear === stays && (stays || last.height === measured)
          ? last
          : { isNear: stays, height: measured },
      );
    });
  }, []);

  // Reading the height while React removes the content would lay out half a page, and move the view.
  const measure = useEffectEvent((measured: number) => onMeasure?.(measured));
  const isMeasured = isShown && onMeasure !== undefined;
  useEffect(() => {
    if (!isMeasured || !ref.current) return undefined;
    const sizes = new ResizeObserver(
      ([entry]) => entry?.target.isConnected && measure(entry.contentRect.height),
    );
    sizes.observe(ref.current);
    return () => sizes.disconnect();
  }, [isMeasured]);

  return (
    <div ref={ref} style={isShown ? undefined : { height }}>
      {isShown && children}
    </div>
  );
}

interface LazyStackProps<Item> {
  items: readonly Item[];
  pageSize: number;
  /** A guess, in pixels. */
  itemHeight: number;
  /** The class of the space between items. */
  gap?: string;
  /** Renders one item, with its key. */
  children: (item: Item) => ReactNode;
}

/** Items one under the other. Between the first and the last page only those in view are rendered. */
export function LazyStack<Item>({
  items,
  pageSize,
  itemHeight,
  gap = "gap-2",
  children,
}: LazyStackProps<Item>) {
  const lastPage = Math.ceil(items.length / pageSize) - 1;
  const renderPage = (page: number) => (
    <div className={cn("flex flex-col", gap)}>
      {items.slice(page * pageSize, (page + 1) * pageSize).map(children)}
    </div>
  );
  return (
    <div className={cn("flex flex-col", gap)}>
      {renderPage(0)}
      {Array.from({ length: lastPage }, (_, index) => (
        <LazyMount
          key={index}
          estimateHeight={() => pageSize * itemHeight}
          eager={index + 1 === lastPage}
        >
          {renderPage(index + 1)}
        </LazyMount>
      ))}
    </div>
  );
}
