import { fileLink } from "./copies.ts";
import { loadDataUrl, loadFile } from "./load-file.ts";

const svgNamespace = "http://www.w3.org/2000/svg";

/**
 * Moves what the library leaves in other files into the picture: that is drawn without access to any file. Takes and
 * returns the address of an SVG image.
 */
export async function embedFiles(pictureUrl: string): Promise<string> {
  const start = pictureUrl.indexOf(",") + 1;
  const text = decodeURIComponent(pictureUrl.slice(start));
  const changed = await embedIcons(await embedPhotos(text));
  return changed === text ? pictureUrl : pictureUrl.slice(0, start) + encodeURIComponent(changed);
}

const rules = /<style[^<]*<\/style>/g;
const address = /(?<=url\(")http[^"]+(?="\))/g;

/** Those of `::before` and `::after`, which have rules of their own. */
async function embedPhotos(text: string): Promise<string> {
  const urls = new Set(text.match(rules)?.flatMap((rule) => rule.match(address) ?? []));
  const photos = new Map<string, string>();
  const embed = async (url: string) =>
    photos.set(url, await loadDataUrl(url.replaceAll("&amp;", "&")));
  // A missing file leaves out its photo alone.
  await Promise.allSettled(Array.from(urls, embed));
  if (photos.size === 0) return text;
  return text.replaceAll(rules, (rule) =>
    rule.replaceAll(address, (url) => photos.get(url) ?? url),
  );
}

/** As in `<use href="/icons.svg#star">`. */
async function embedIcons(text: string): Promise<string> {
  if (!/<use[\s>]/.test(text)) return text;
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
  return new XMLSerializer().serializeToString(picture);
}

async function loadIcons(url: string): Promise<Document> {
  const text = await (await loadFile(url)).text();
  return new DOMParser().parseFromString(text, "image/svg+xml");
}
