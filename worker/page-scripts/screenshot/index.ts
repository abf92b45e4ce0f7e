// Renders the page into a PNG image when the panel asks for one.
import { messageOf } from "../dom.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { copiesStyle, prepareView } from "./copies.ts";
import { embedFonts } from "./fonts.ts";
import { embedFiles } from "./embed-files.ts";
import { fitsBudget, fitScreenshotToBudget, type Size } from "./plan.ts";
import { createNodeFilter } from "./sight.ts";
import { createStyleReader } from "./styles.ts";

/** The proxy injects the library first, if it could read it. */
declare const htmlToImage:
  | (typeof import("html-to-image") & { readStyle: ReturnType<typeof createStyleReader>["read"] })
  | undefined;

/** Requests that arrive during a capture share it, so there is never more than one canvas. */
let capture: Promise<Screenshot> | null = null;

interface Screenshot {
  dataUrl: string;
  /** Where in the picture begins what the user sees of the page. */
  viewTop: number;
}

onPanelMessages({
  "velkrin-studio-take-screenshot": ({ requestId }) => void handleScreenshotRequest(requestId),
});

async function handleScreenshotRequest(requestId: string): Promise<void> {
  const response = { type: "velkrin-studio-screenshot-response", requestId } as const;
  console.debug("[velkrinStudio-screenshot] Capturing screenshot...");
  try {
    capture ??= captureScreenshot().finally(() => (capture = null));
    const screenshot = await capture;
    console.debug("[velkrinStudio-screenshot] Screenshot captured successfully");
    postToPanel({ ...response, success: true, ...screenshot });
  } catch (error) {
    console.error("[velkrinStudio-screenshot] Screenshot capture failed:", error);
    postToPanel({ ...response, success: false, error: messageOf(error) });
  }
}

async function captureScreenshot(): Promise<Screenshot> {
  if (typeof htmlToImage === "undefined") throw new Error("html-to-image library not found");
  const page = getFullPageDimensions();
  const isWhole = fitsBudget(page);
  const viewTop = isWhole ? scrollY : 0;
  const fonts = await embedFonts();
  await drawnFrame();
  const styles = createStyleReader();
  htmlToImage.readStyle = styles.read;
  const plan = isWhole ? page : planViewCapture(page);
  // With the body alone, its margins and what is around it would be missing.
  const picture = await htmlToImage.toSvg(document.documentElement, {
    ...plan,
    ...findColorBehind(),
    filter: createNodeFilter(
      isWhole ? new DOMRect(-scrollX, -scrollY, page.width, page.height) : getView(),
    ),
    // The library keeps what it has loaded, by addresses that would else end at the question mark.
    includeQueryParams: true,
    includeStyleProperties: styles.names,
    fontEmbedCSS: styles.commonRule + copiesStyle + fonts,
    // Without a handler, one broken image in the page fails the whole capture.
    onImageErrorHandler: () => {},
  });
  return { dataUrl: await draw(await embedFiles(picture), plan), viewTop };
}

/** A canvas with a 3D scene can be read only right after the app has drawn it. A hidden page draws nothing. */
const drawnFrame = () =>
  new Promise((resolve) => {
    requestAnimationFrame(resolve);
    setTimeout(resolve, 500);
  });

async function draw(pictureUrl: string, { width, height }: Size): Promise<string> {
  const image = new Image();
  image.src = pictureUrl;
  await image.decode();
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  canvas.getContext("2d")?.drawImage(image, 0, 0, width, height);
  return canvas.toDataURL();
}

/** A page without a colour of its own has that of its body, or else the browser's. */
function findColorBehind(): { backgroundColor?: string } {
  const [root = "", body = ""] = [document.documentElement, document.body].map(
    (element) => getComputedStyle(element).backgroundColor,
  );
  const none = "rgba(0, 0, 0, 0)";
  if (root !== none) return {};
  return { backgroundColor: body === none ? "Canvas" : body };
}

function getView(): DOMRect {
  const { clientWidth, clientHeight } = document.documentElement;
  return new DOMRect(0, 0, largest(clientWidth, innerWidth), largest(clientHeight, innerHeight));
}

/** Captures only what is in view. */
function planViewCapture(page: Size) {
  const view = getView();
  const { width, height } = fitScreenshotToBudget(view);
  console.warn(
    `[velkrinStudio-screenshot] Full page ${page.width}x${page.height} exceeds the screenshot memory budget; capturing viewport ${width}x${height} instead.`,
  );
  prepareView();
  const style = {
    zoom: String(Math.min(width / view.width, height / view.height)),
    width: `${view.width}px`,
    height: `${view.height}px`,
  };
  return { width, height, style };
}

function getFullPageDimensions(): Size {
  const boxes = [document.documentElement, document.body];
  const widths = boxes.flatMap((box) => [box.scrollWidth, box.offsetWidth, box.clientWidth]);
  const heights = boxes.flatMap((box) => [box.scrollHeight, box.offsetHeight, box.clientHeight]);
  return { width: largest(innerWidth, ...widths), height: largest(innerHeight, ...heights) };
}

function largest(...lengths: number[]): number {
  return Math.ceil(Math.max(1, ...lengths));
}
