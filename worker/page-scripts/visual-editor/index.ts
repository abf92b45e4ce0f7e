// Shows the visual editor's changes in the live page. The host writes them to the source.
import type { ElementTarget } from "#bridge/shared/preview-page/messages.ts";
import { findByAttribute, idAttribute, runtimeIdAttribute, usesOf, viewportBox } from "../dom.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { applyStyles, readStyles } from "./styles.ts";
import {
  editedElement,
  endTextEditing,
  readText,
  showText,
  startTextEditing,
} from "./text-editing.ts";

/** Cancels the listeners of the latest swap of each image. */
const swaps = new WeakMap<HTMLImageElement, AbortController>();

/** Ends the wait for the styles of the element that was asked for before. */
let reading = new AbortController();

onPanelMessages({
  "get-velkrin-studio-component-styles"({ data }) {
    const element = findElement(data.elementId, data.runtimeId);
    if (element) reportStyles(element);
  },
  "modify-velkrin-studio-component-styles"({ data }) {
    const element = findElement(data.elementId, data.runtimeId);
    if (!element) return;
    console.debug("[VelkrinStudio Visual Editor] Applying styles:", data.styles);
    for (const use of usesOf(element)) applyStyles(use, data.styles);
    reportCoordinates(element);
  },
  "modify-velkrin-studio-image-src": ({ data }) => swapImage(data),
  "enable-velkrin-studio-text-editing"({ data: { componentId, runtimeId, text } }) {
    endTextEditing();
    const element = findElement(componentId, runtimeId);
    if (!element) return;
    if (text !== undefined) showText(usesOf(element), text);
    startTextEditing(componentId, element);
  },
  "disable-velkrin-studio-text-editing"({ data }) {
    if (editedElement(data.componentId)) endTextEditing();
  },
  "get-velkrin-studio-text-content"({ data: { componentId, runtimeId } }) {
    const edited = editedElement(componentId);
    const isEditing = edited !== null;
    const element = edited ?? findElement(componentId, runtimeId);
    const text = element && readText(element);
    postToPanel({ type: "velkrin-studio-text-content-response", componentId, text, isEditing });
  },
  "cleanup-all-text-editing": endTextEditing,
});

/** The very instance that the user clicked, else the first one of the component. */
function findElement(componentId: string, runtimeId?: string): HTMLElement | null {
  const instance = runtimeId ? findByAttribute(runtimeIdAttribute, runtimeId) : null;
  return instance ?? findByAttribute(idAttribute, componentId);
}

function reportStyles(element: Element): void {
  reading.abort();
  reading = new AbortController();
  const { signal } = reading;
  const report = () =>
    signal.aborted ||
    postToPanel({ type: "velkrin-studio-component-styles", data: readStyles(element) });
  report();
  // The mouse that has picked it is still over it, which may have changed its colours.
  const onLeave = () => {
    const transitions = element.getAnimations().filter((one) => one instanceof CSSTransition);
    void Promise.allSettled(transitions.map((one) => one.finished)).then(report);
  };
  element.addEventListener("mouseleave", onLeave, { once: true, signal });
}

function reportCoordinates(element: Element): void {
  const coordinates = viewportBox(element);
  postToPanel({ type: "velkrin-studio-component-coordinates-updated", coordinates });
}

function swapImage({ elementId, runtimeId, src }: ElementTarget & { src: string }): void {
  const picked = findElement(elementId, runtimeId);
  for (const element of picked ? usesOf(picked) : []) {
    const image = element instanceof HTMLImageElement ? element : element.querySelector("img");
    if (!image) continue;
    if (!swaps.has(image)) awaitItsFile(image);
    swaps.get(image)?.abort();
    const swap = new AbortController();
    swaps.set(image, swap);
    const onSettled = ({ type }: Event) => {
      swap.abort();
      if (element !== picked) return;
      reportCoordinates(element);
      if (type === "error")
        postToPanel({ type: "velkrin-studio-image-load-error", elementId, src });
    };
    for (const type of ["load", "error"])
      image.addEventListener(type, onSettled, { signal: swap.signal });
    // The browser would go on showing one of these.
    image.removeAttribute("srcset");
    image.src = src;
  }
}

/** Once saved, the source names a new file, which the app's server may notice only after that. */
function awaitItsFile(image: HTMLImageElement): void {
  let delay = 250;
  image.addEventListener("error", () => {
    const { src } = image;
    if (!src.startsWith(`${location.origin}/`) || delay > 10_000) return;
    setTimeout(() => {
      if (image.src === src) image.src = src;
    }, delay);
    delay *= 2;
  });
}
