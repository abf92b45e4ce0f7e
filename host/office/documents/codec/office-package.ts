import { createHash } from "node:crypto";
import { posix } from "node:path";
import { unzipSync, zipSync } from "fflate";
import { followTexts } from "./shown-addresses.ts";
import { child, descendants, parseXml, type XmlElement } from "./xml-reader.ts";
import {
  escapeXml,
  innerXml,
  outerXml,
  rewrite,
  tag,
  xmlDeclaration,
  type Attributes,
} from "./xml-writer.ts";

const maxUnpackedMegabytes = 256;
const maxParts = 20_000;

const schemas = "http://schemas.openxmlformats.org";
export const namespaces = {
  relationships: `${schemas}/officeDocument/2006/relationships`,
  word: `${schemas}/wordprocessingml/2006/main`,
  sheet: `${schemas}/spreadsheetml/2006/main`,
  slides: `${schemas}/presentationml/2006/main`,
  drawing: `${schemas}/drawingml/2006/main`,
  chart: `${schemas}/drawingml/2006/chart`,
  table: `${schemas}/drawingml/2006/table`,
};

/** Such as "wordprocessingml.styles+xml". */
export const officeContentType = (name: string): string =>
  `application/vnd.openxmlformats-officedocument.${name}`;

const contentTypesPart = "[Content_Types].xml";
const packageRoot = "";
const sealPrefix = "sealed:";

/** What people read of a file before they open it. */
const describingProperties = ["title", "subject", "keywords", "description"] as const;
const anyName = /\p{Lu}[\p{L}\p{M}\p{N}]+/gu;

/** Where titles stand, and the names of sheets. */
const titledPart = /^(?:word|ppt\/slides)\/[^/]+\.xml$|^xl\/workbook\.xml$/;

export interface Relationship {
  id: string;
  /** The last word of its type, such as "styles". */
  type: string;
  /** The path of the part in the package. */
  target: string;
}

/** The ZIP archive of an office file: its parts, their content types and relationships. */
export class OfficePackage {
  readonly #parts: Map<string, Uint8Array | string>;
  readonly #parsed = new Map<string, XmlElement>();
  /** As they were when the file was opened. */
  readonly #original: ReadonlyMap<string, Uint8Array | string>;

  private constructor(parts: ReadonlyMap<string, Uint8Array | string>) {
    this.#parts = new Map(parts);
    this.#original = parts;
  }

  /** The hash of all parts but the one that holds the seal itself. */
  get #digest(): string {
    const digest = createHash("sha256");
    const sealed = this.relatedPart(packageRoot, "core-properties");
    for (const [path, content] of [...this.#parts].toSorted(([a], [b]) => (a < b ? -1 : 1)))
      if (path !== sealed) digest.update(path).update("\0").update(content).update("\0");
    return `${sealPrefix}${digest.digest("base64url")}`;
  }

  /**
   * Whether the file is as a tool has written it. Another program, or a person in an editor, changes at
   * least one part, and the seal no longer fits.
   */
  get isSealed(): boolean {
    return this.#property("identifier") === this.#digest;
  }

  static empty(): OfficePackage {
    const types = tag(
      "Types",
      { xmlns: `${schemas}/package/2006/content-types` },
      tag("Default", {
        Extension: "rels",
        ContentType: "application/vnd.openxmlformats-package.relationships+xml",
      }),
      tag("Default", { Extension: "xml", ContentType: "application/xml" }),
    );
    return new OfficePackage(new Map([[contentTypesPart, xmlDeclaration + types]]));
  }

  static open(bytes: Uint8Array): OfficePackage {
    // Office programs put what they encrypt into the container of their old formats.
    if (Buffer.from(bytes.subarray(0, 4)).toString("hex") === "d0cf11e0")
      throw new Error(
        "It has a password or an old format. Save a copy without that in its own program",
      );
    let [count, size] = [0, 0];
    // An entry is unpacked into a buffer of its declared size, so a false size gains nothing.
    const entries = unzipSync(bytes, {
      filter({ name, size: packedSize, originalSize }) {
        size += Math.max(originalSize, packedSize);
        if (++count > maxParts || size > maxUnpackedMegabytes * 2 ** 20)
          throw new Error(`The file unpacks to more than ${maxUnpackedMegabytes} MB`);
        if (/^[\\/]|(^|[\\/])\.\.([\\/]|$)/.test(name))
          throw new Error(`The entry ${name} leaves the archive`);
        return !name.endsWith("/");
      },
    });
    return new OfficePackage(new Map(Object.entries(entries)));
  }

  toBytes({ isSealed = false } = {}): Uint8Array {
    followTexts(this, new OfficePackage(this.#original));
    this.#dropUnused();
    this.#dropOutdatedCopies();
    if (isSealed) {
      // The seal's part has to be there when the others are counted.
      this.#setProperty("identifier", sealPrefix);
      this.#setProperty("identifier", this.#digest);
    }
    const entries = [...this.#parts].map(([path, content]) => [
      path,
      typeof content === "string" ? Buffer.from(content) : content,
    ]);
    return zipSync(Object.fromEntries(entries), { level: 3 });
  }

  get paths(): string[] {
    return [...this.#parts.keys()];
  }

  text(path: string): string {
    const content = this.#parts.get(path);
    if (content === undefined) throw new Error(`The part ${path} is missing`);
    if (typeof content === "string") return content;
    const encoding = content[0] === 0xff ? "utf-16le" : content[0] === 0xfe ? "utf-16be" : "utf-8";
    return new TextDecoder(encoding).decode(content);
  }

  xml(path: string): XmlElement {
    const root = this.#parsed.get(path) ?? parseXml(this.text(path));
    this.#parsed.set(path, root);
    return root;
  }

  /** The path of the document, workbook or presentation, whose root must have this name. */
  mainPart(rootName: string): string {
    const path = this.relatedPart(packageRoot, "officeDocument");
    if (!path || this.xml(path).name !== rootName) throw new Error(`It holds no ${rootName}`);
    return path;
  }

  /** The part's relationships whose target exists in the package. */
  relationships(from: string): Relationship[] {
    const path = relationshipsPart(from);
    if (!this.#parts.has(path)) return [];
    return this.xml(path).children.flatMap(({ attributes: { Id = "", Type = "", Target } }) => {
      const target = resolveTarget(from, Target);
      return this.#parts.has(target) ? [{ id: Id, type: posix.basename(Type), target }] : [];
    });
  }

  relatedPart(from: string, type: string): string | undefined {
    return this.relationships(from).find((each) => each.type === type)?.target;
  }

  relatedXml(from: string | undefined, type: string): XmlElement | undefined {
    const path = from === undefined ? undefined : this.relatedPart(from, type);
    return path === undefined ? undefined : this.xml(path);
  }

  /** Markup is given without the XML declaration. */
  set(path: string, content: string | Uint8Array): void {
    this.#parts.set(path, typeof content === "string" ? xmlDeclaration + content : content);
    this.#parsed.delete(path);
  }

  /** Replaces the content of a part's root element. */
  setContent(path: string, content: string, attributes: Attributes = {}): void {
    this.set(path, rewrite(this.xml(path), attributes, content));
  }

  /** A file may declare a part that it lacks; a second declaration would make it invalid. */
  add(path: string, contentType: string, content: string | Uint8Array): void {
    this.set(path, content);
    this.#removeChildren(contentTypesPart, ({ PartName }) => isPartName(PartName, path));
    const override = tag("Override", { PartName: `/${path}`, ContentType: contentType });
    this.#append(contentTypesPart, override);
  }

  addMainPart(path: string, contentType: string, markup: string): void {
    this.add(path, contentType, markup);
    this.relate(packageRoot, "officeDocument", path);
  }

  /** The first path that the file neither has nor declares, where "#" stands for a number. */
  freePath(pattern: string): string {
    const declared = this.xml(contentTypesPart).children;
    for (let number = 1; ; number++) {
      const path = pattern.replace("#", String(number));
      const isDeclared = declared.some(({ attributes }) => isPartName(attributes.PartName, path));
      if (!isDeclared && !this.#parts.has(path)) return path;
    }
  }

  /** Returns the id of the relationship, which the file may have had before its target. */
  relate(from: string, type: string, target: string, base = namespaces.relationships): string {
    const known = this.relationships(from).find(
      (each) => each.type === type && each.target === target,
    );
    if (known) return known.id;
    const Target = posix.relative(posix.dirname(`/${from}`), `/${target}`);
    return this.#addRelationship(from, { Type: `${base}/${type}`, Target });
  }

  /** The address outside of the file to which the relationship leads. */
  addressOf(from: string, id: string | undefined): string | undefined {
    const path = relationshipsPart(from);
    const all = this.#parts.has(path) ? this.xml(path).children : [];
    const { TargetMode, Target } = all.find((each) => each.attributes.Id === id)?.attributes ?? {};
    return TargetMode === "External" ? Target : undefined;
  }

  /** Returns the id of a relationship to an address outside of the file. */
  relateToAddress(from: string, Target: string): string {
    const Type = `${namespaces.relationships}/hyperlink`;
    return this.#addRelationship(from, { Type, Target, TargetMode: "External" });
  }

  #addRelationship(from: string, fields: Attributes): string {
    const path = relationshipsPart(from);
    if (!this.#parts.has(path))
      this.set(path, tag("Relationships", { xmlns: `${schemas}/package/2006/relationships` }));
    const taken = new Set(this.xml(path).children.map(({ attributes }) => attributes.Id));
    let number = taken.size + 1;
    while (taken.has(`rId${number}`)) number++;
    const Id = `rId${number}`;
    this.#append(path, tag("Relationship", { Id, ...fields }));
    return Id;
  }

  /** Removes a part together with the relationship that leads to it. */
  remove(from: string, path: string): void {
    this.#delete(path);
    this.#removeChildren(
      relationshipsPart(from),
      ({ Target }) => resolveTarget(from, Target) === path,
    );
  }

  #delete(part: string): void {
    for (const path of [part, relationshipsPart(part)]) {
      this.#parts.delete(path);
      this.#removeChildren(contentTypesPart, ({ PartName }) => isPartName(PartName, path));
    }
  }

  /**
   * Beside its content, a file may hold a picture of its first page, its title and those of all slides. An
   * offer that was made from the last one would still name the former customer there.
   */
  #dropOutdatedCopies(): void {
    const opened = new OfficePackage(this.#original);
    const picture = this.relatedPart(packageRoot, "thumbnail");
    const isChanged = opened.paths.some(
      (path) => this.#parts.get(path) !== this.#original.get(path),
    );
    if (picture && isChanged) this.remove(packageRoot, picture);

    const path = this.relatedPart(packageRoot, "extended-properties");
    const properties = path ? this.xml(path).children : [];
    const list = properties.find(({ name }) => name === "TitlesOfParts");
    const descriptions = describingProperties.flatMap((name) => {
      const text = this.#property(name);
      return text && text === opened.#property(name) ? { name, text } : [];
    });
    const titles = list ? descendants(list, "lpstr").map(({ text }) => text) : [];
    if (!isChanged || descriptions.length + titles.length === 0) return;
    const [before, now] = [opened, this].map((archive) => archive.#titledText);
    const isGone = (text = "") =>
      before!.includes(escapeXml(text)) && !now!.includes(escapeXml(text));
    for (const { name, text } of descriptions)
      if ([text, ...(text.match(anyName) ?? [])].some(isGone)) this.#setProperty(name);
    if (!path || !titles.some(isGone)) return;
    const kept = properties.filter(({ name }) => !/^(?:HeadingPairs|TitlesOfParts)$/.test(name));
    this.setContent(path, kept.map(outerXml).join(""));
  }

  /** With its markup, which names sheets, and without, since that may divide a title. */
  get #titledText(): string {
    const markup = this.paths
      .filter((path) => titledPart.test(path))
      .map((path) => this.text(path));
    return [...markup, ...markup.map((part) => part.replaceAll(/<[^>]*>/g, ""))].join("\n");
  }

  /**
   * What was deleted leaves nothing behind: neither the address of a link, nor a picture, nor the notes of a
   * sheet. What the file already had without a use stays.
   */
  #dropUnused(): void {
    const opened = new OfficePackage(this.#original);
    for (const [path, content] of this.#original) {
      const rels = relationshipsPart(path);
      if (!this.#parts.has(path) || !this.#parts.has(rels) || this.#parts.get(path) === content)
        continue;
      const [before, now] = [opened, this].map((each) => prefixedValues(each.text(path)));
      this.#removeChildren(rels, ({ Id = "" }) => before!.has(Id) && !now!.has(Id));
    }
    const used = this.#reachable();
    for (const path of opened.#reachable())
      if (!used.has(path) && this.#parts.has(path)) this.#delete(path);
  }

  /** The parts to which relationships lead from the root of the package. */
  #reachable(from = packageRoot, found = new Set<string>()): Set<string> {
    for (const { target } of this.relationships(from)) {
      if (found.has(target)) continue;
      found.add(target);
      this.#reachable(target, found);
    }
    return found;
  }

  get title(): string | undefined {
    return this.#property("title");
  }

  set title(title: string | undefined) {
    if ((title || undefined) !== this.title) this.#setProperty("title", title);
  }

  #property(name: string): string | undefined {
    return child(this.relatedXml(packageRoot, "core-properties"), name)?.text || undefined;
  }

  #setProperty(name: "identifier" | (typeof describingProperties)[number], value = ""): void {
    let path = this.relatedPart(packageRoot, "core-properties");
    if (!path) {
      path = "docProps/core.xml";
      const properties = tag("cp:coreProperties", {
        "xmlns:cp": `${schemas}/package/2006/metadata/core-properties`,
      });
      this.add(path, "application/vnd.openxmlformats-package.core-properties+xml", properties);
      const base = `${schemas}/package/2006/relationships/metadata`;
      this.relate(packageRoot, "core-properties", path, base);
    }
    const others = this.xml(path).children.filter((each) => each.name !== name);
    const own = value && tag(`dc:${name}`, {}, escapeXml(value));
    const content = own + others.map(outerXml).join("");
    this.setContent(path, content, { "xmlns:dc": "http://purl.org/dc/elements/1.1/" });
  }

  #append(path: string, markup: string): void {
    this.setContent(path, innerXml(this.xml(path)) + markup);
  }

  #removeChildren(path: string, matches: (attributes: XmlElement["attributes"]) => boolean): void {
    const { children } = this.xml(path);
    const kept = children.filter(({ attributes }) => !matches(attributes));
    if (kept.length < children.length) this.setContent(path, kept.map(outerXml).join(""));
  }
}

const isPartName = (name: string | undefined, path: string) =>
  name?.toLowerCase() === `/${path}`.toLowerCase();

/** Those of attributes such as `r:id`, which name relationships. */
const prefixedValues = (markup: string) =>
  new Set(
    Array.from(
      markup.matchAll(/\s[\w.-]+:[\w.-]+\s*=\s*(?:"([^"]*)"|'([^']*)')/g),
      ([, double, single]) => double ?? single,
    ),
  );

function relationshipsPart(part: string): string {
  return posix.join(posix.dirname(part), "_rels", `${posix.basename(part)}.rels`);
}

function resolveTarget(from: string, target = ""): string {
  return posix.resolve("/", posix.dirname(from), target).slice(1);
}
