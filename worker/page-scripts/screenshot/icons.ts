import { fileLink } from "./copies.ts";
import { loadFile } from "./load-file.ts";

const svgNamespace = "http://www.w3.org/2000/svg";

/**
 * Moves the icons that a page takes from other files, as in `<use href="/icons.svg#star">`, into its
 * picture: that is drawn without access to any file. Takes and returns the address of an SVG image.
 */
export async function embedIcons(pictureUrl: string): Promise<string> {
  const start = pictureUrl.indexOf(",") + 1;
  const text = decodeURIComponent(pictureUrl.slice(start));
  if (!/<use[\s>]/.test(text)) return pictureUrl;
  const picture = new DOMParser().parseFromString(text, "image/svg+xml");
  const definitions = picture.createElementNS(svgNamespace, "defs");
  picture.documentElement.append(definitions);
  const files = new Map<string, Promise<Document>>();

  const embed = async (use: Element, index: number) => {
    const icon = URL.parse(use.getAttribute(fileLink) ?? "", document.baseURI);
    if (!icon?.hash) return;
    const id = decodeURIComponent(icon.hash.slice(1));
    icon.hash = "";
    const file = files.get(icon.href) ?? loadIcons(icon.href);
    files.set(icon.href, file);
    const definition = (await file).getElementById(id);
    if (!definition) return;
    const copy = picture.importNode(definition, true);
    copy.id = `embedded-icon-${index}`;
    definitions.append(copy);
    use.setAttribute("href", `#${copy.id}`);
  };
  // A missing file leaves out its icons alone.
  await Promise.allSettled(Array.from(picture.getElementsByTagNameNS(svgNamespace, "use"), embed));
  const changed = new XMLSerializer().serializeToString(picture);
  return pictureUrl.slice(0, start) + encodeURIComponent(changed);
}

async function loadIcons(url: string): Promise<Document> {
  const text = await (await loadFile(url)).text();
  return new DOMParser().parseFromString(text, "image/svg+xml");
}
