import type {
  DocumentBlock,
  DocumentSection,
  DocumentTree,
  MarginText,
  OtherNode,
  Paragraph,
  Table,
  TableCell,
} from "#bridge/shared/office/document-tree.ts";
import { ClauseCounter } from "#bridge/shared/office/clause-numbers.ts";
import { noteSignOf, withoutNoteSigns } from "#bridge/shared/office/note-signs.ts";
import { objectSigns } from "../../model/object-marks.ts";
import type { WithSourceId } from "#bridge/shared/office/source.ts";
import { OfficePackage } from "../office-package.ts";
import { refuseEndless } from "../refuse-endless.ts";
import { withoutUndefined } from "../values.ts";
import {
  child,
  childrenNamed,
  descendants,
  parseXml,
  prefixedAttribute,
  toNumber,
  type XmlElement,
} from "../xml-reader.ts";
import { innerXml, outerXml, replaceInside, rewrite } from "../xml-writer.ts";
import { fillBoundFields } from "./bound-fields.ts";
import { Definitions } from "./definitions.ts";
import { numberAttribute, valueAt } from "./markup.ts";
import {
  readPageSetup,
  readParagraphFormat,
  readShading,
  readSwitch,
  readWidth,
} from "./read-properties.ts";
import { hideObjects } from "./object-signs.ts";
import { withoutSigns } from "./place-note-signs.ts";
import { ListPlaces } from "./read-numbering.ts";
import { readRuns } from "./read-runs.ts";
import { type Behind, behindCell, behindRow, UnseenText } from "./unseen-text.ts";

const embeddedObject = /<\w+:(drawing|pict|object|oMath)\b/;
/** Alone in its paragraph, which would else pass for an empty line that nobody misses. */
const pageBreak = /<\w+:br\s[^>]*type="(?:page|column)"/;
/** By the relationships to their parts. A part holds one header or footer, or all the notes. */
const marginKinds = new Map<string, MarginText["kind"]>([
  ["header", "header"],
  ["footer", "footer"],
  ["footnotes", "footnote"],
  ["endnotes", "endnote"],
]);
const invisibleMarker = /(Start|End)$|^proofErr$/;

/** Its texts hold the signs of notes. */
export const readDocumentToEdit = (source: Uint8Array): DocumentTree =>
  readArchive(OfficePackage.open(source), source);

function readArchive(archive: OfficePackage, source: Uint8Array): DocumentTree {
  const { path, sections, margins, listPlaces } = new ParsedDocument(archive);
  return withoutUndefined({
    title: archive.title,
    sections,
    numbering: listPlaces.numbering,
    margins: margins.length > 0 ? margins : undefined,
    marksChanges: readSwitch(archive.relatedXml(path, "settings"), "trackRevisions"),
    hasNoteSigns: true,
    source,
  });
}

/** Its texts hold the signs of pictures, charts, equations and text boxes. */
export function readDocument(source: Uint8Array): DocumentTree {
  const archive = OfficePackage.open(source);
  const objects = hideObjects(archive);
  const tree = readArchive(archive, source);
  return withoutUndefined(withoutSigns({ ...tree, hasNoteSigns: undefined, objects }));
}

/** Word keeps the headers of first and even pages where they are switched off, as those of a former customer. */
function findShownMargins(archive: OfficePackage, path: string): Set<string> {
  const sections = descendants(archive.xml(path), "sectPr");
  const isOn: Partial<Record<string, boolean>> = {
    default: true,
    first: sections.some((section) => readSwitch(section, "titlePg")),
    even: readSwitch(archive.relatedXml(path, "settings"), "evenAndOddHeaders") ?? false,
  };
  const shown = sections
    .flatMap(({ children }) =>
      children.filter(({ name }) => /^(?:head|foot)erReference$/.test(name)),
    )
    .filter((reference) => isOn[prefixedAttribute(reference, "type") ?? "default"])
    .map((reference) => prefixedAttribute(reference, "id"));
  const targets = archive.relationships(path).filter(({ id }) => shown.includes(id));
  return new Set(targets.map(({ target }) => target));
}

const noteSign = /<\w+:(?:foot|end)noteReference\b/;

function findNoteSigns(paragraph: XmlElement): [string, string][] {
  if (!noteSign.test(outerXml(paragraph))) return [];
  return ["footnote", "endnote"].flatMap((kind) =>
    descendants(paragraph, `${kind}Reference`).map((sign): [string, string] => {
      const before = descendants(paragraph, "t").filter(({ start }) => start < sign.start);
      const text = before.map((each) => each.text).join("");
      return [`${kind} ${prefixedAttribute(sign, "id")}`, text.slice(-maxQuote).trim()];
    }),
  );
}

const maxQuote = 40;

/** A node as it was read, with its element. */
export interface Origin<Node> {
  element: XmlElement;
  node: Node;
}

/** The body of a document as a tree, and the way back from its nodes to their elements. */
export class ParsedDocument {
  readonly path: string;
  readonly body: XmlElement;
  readonly definitions: Definitions;
  readonly sections: DocumentSection[] = [];
  readonly margins: MarginText[] = [];
  /** A file mostly holds each text box twice. */
  readonly boxesForOldPrograms = new Map<XmlElement, XmlElement>();
  /** What the paragraphs hold that were one in the file. */
  splitParagraphs = new Map<Paragraph, string>();
  /** Whether most of that runs so. */
  isRightToLeft = false;
  /** New items of lists that run so. */
  readonly mirroredItems = new Set<Paragraph>();
  /** Cells that went on a merge of rows whose first is gone. */
  readonly mergeStarts = new Set<TableCell>();
  /** The part that is being written, to which its links belong. */
  writtenPart: string;
  readonly #archive: OfficePackage;
  readonly #origins = new Map<string, Origin<object>>();
  readonly #taken = new Set<string>();
  readonly listPlaces: ListPlaces;
  readonly #clauses: ClauseCounter;
  /** The words before the sign of each note, by its kind and id. */
  readonly #noteSigns: Map<string, string>;
  /** Elements are known by their place, which is one in each part. */
  #partPrefix = "";
  readonly #unseen: UnseenText;
  /** The colour behind what is being read. */
  #behind: Behind;

  constructor(archive: OfficePackage) {
    this.#archive = archive;
    this.path = archive.mainPart("document");
    this.writtenPart = this.path;
    fillBoundFields(archive, this.path);
    const body = child(archive.xml(this.path), "body");
    if (!body) throw new Error("The document has no body");
    refuseEndless(body);
    this.body = body;
    this.definitions = new Definitions(archive, this.path);
    this.#unseen = new UnseenText(archive, this.path);
    this.#behind = this.#unseen.behindPage(this.path);
    this.listPlaces = new ListPlaces(archive, this.path);
    this.#clauses = new ClauseCounter(this.listPlaces.numbering.lists);
    this.#noteSigns = new Map(descendants(body, "p").flatMap(findNoteSigns));

    // The properties of a section stand at its end: in its last paragraph, or last in the body.
    let children: DocumentBlock[] = [];
    for (const element of body.children) {
      if (element.name === "sectPr") continue;
      children.push(this.#readBlock(element));
      const properties = child(element, "pPr", "sectPr");
      if (!properties) continue;
      this.sections.push(this.#readSection(properties, children));
      children = [];
    }
    this.sections.push(this.#readSection(child(body, "sectPr"), children));
    this.#readTextBoxes(this.path);
    const shown = findShownMargins(archive, this.path);
    for (const { type, target } of archive.relationships(this.path))
      this.#readMargins(type, target, shown.has(target));
  }

  #readTextBoxes(path: string): void {
    const root = this.#archive.xml(path);
    this.#partPrefix = `${path} `;
    for (const both of descendants(root, "AlternateContent")) {
      const old = descendants(child(both, "Fallback"), "txbxContent");
      for (const [index, box] of descendants(child(both, "Choice"), "txbxContent").entries())
        if (old[index]) this.boxesForOldPrograms.set(box, old[index]);
    }
    const copies = new Set(this.boxesForOldPrograms.values());
    for (const element of descendants(root, "txbxContent"))
      if (!copies.has(element)) this.#readMargin(element, "textBox");
  }

  #readMargin(element: XmlElement, kind: MarginText["kind"], isHidden = false): void {
    // A box may be filled, or lie on a picture.
    const children = this.#readOn(kind === "textBox" ? undefined : this.#behind, element.children);
    const id = prefixedAttribute(element, "id");
    const after = this.#noteSigns.get(`${kind} ${id}`);
    const sign = kind === "footnote" || kind === "endnote" ? noteSignOf(kind, id) : undefined;
    this.margins.push(
      this.#remember(element, { kind, sign, after, hidden: isHidden || undefined, children }),
    );
  }

  #readMargins(type: string, path: string, isShown: boolean): void {
    const kind = marginKinds.get(type);
    if (!kind) return;
    const root = this.#archive.xml(path);
    refuseEndless(root);
    this.#partPrefix = `${path} `;
    this.#behind = this.#unseen.behindPage(path);
    // All notes are in one part.
    const isPage = kind === type;
    for (const element of isPage ? [root] : childrenNamed(root, kind))
      this.#readMargin(element, kind, isPage && !isShown);
    this.#readTextBoxes(path);
  }

  #readOn(color: Behind, elements: XmlElement[]): DocumentBlock[] {
    const around = this.#behind;
    this.#behind = color;
    const blocks = elements.map((each) => this.#readBlock(each));
    this.#behind = around;
    return blocks;
  }

  linkTo(address: string): string {
    return this.#archive.relateToAddress(this.writtenPart, address);
  }

  /** Only once for each element: a second copy would repeat its bookmarks and picture ids. */
  takeOrigin<Node extends WithSourceId>({ sourceId = "" }: Node): Origin<Node> | undefined {
    if (this.#taken.has(sourceId)) return undefined;
    this.#taken.add(sourceId);
    return this.#origins.get(sourceId) as Origin<Node> | undefined;
  }

  /** A paragraph as it was read, and behind it the content of those that were joined to it. */
  takeParagraph(paragraph: Paragraph): Origin<Paragraph> | undefined {
    const origin = this.takeOrigin(paragraph);
    return origin && this.joinTo(origin, paragraph.joined);
  }

  joinTo(origin: Origin<Paragraph>, ids: string[] = []): Origin<Paragraph> {
    const others = ids.flatMap((like) => this.modelOf<Paragraph>({ like }) ?? []);
    if (others.length === 0) return origin;
    const contents = others.map(({ element }) => {
      const properties = child(element, "pPr");
      return replaceInside(element, properties ? [[properties, ""]] : []);
    });
    const { element, node } = origin;
    return {
      element: parseXml(rewrite(element, {}, [innerXml(element), contents])),
      node: { ...node, children: [origin, ...others].flatMap((each) => each.node.children ?? []) },
    };
  }

  /** What a new node looks like. */
  modelOf<Node extends WithSourceId>({ like = "" }: Node): Origin<Node> | undefined {
    return this.#origins.get(like) as Origin<Node> | undefined;
  }

  /** The paragraph that a new one goes on from. */
  followedBy({ follows = "" }: Paragraph): Origin<Paragraph> | undefined {
    return this.#origins.get(follows);
  }

  #remember<Node extends object>(element: XmlElement, fields: Node): Node {
    const sourceId = this.#partPrefix + element.start;
    const node = withoutUndefined({ ...fields, sourceId });
    this.#origins.set(sourceId, { element, node });
    return node;
  }

  #readSection(properties: XmlElement | undefined, children: DocumentBlock[]): DocumentSection {
    if (!properties) return { children };
    return this.#remember(properties, { ...readPageSetup(properties), children });
  }

  #readBlock(element: XmlElement): DocumentBlock {
    if (element.name === "p") return { paragraph: this.#readParagraph(element) };
    if (element.name === "tbl") return { table: this.#readTable(element) };
    const lines = descendants(element, "p").map((paragraph) =>
      readRuns(paragraph)
        .map(({ run }) => withoutNoteSigns(run.text))
        .join(""),
    );
    const other = this.#remember<OtherNode>(element, {
      text: lines.join("\n") || undefined,
      hidden: invisibleMarker.test(element.name) || undefined,
      blocks: child(element, "sdtContent")?.children.map((each) => this.#readBlock(each)),
    });
    return { other };
  }

  #readParagraph(element: XmlElement): Paragraph {
    const runs = readRuns(element, true);
    const markup = outerXml(element);
    const hasText = runs.some(({ run }) => withoutNoteSigns(run.text));
    const hasObjects =
      embeddedObject.test(markup) || (!hasText && pageBreak.test(markup)) || undefined;
    return this.#remember<Paragraph>(element, {
      ...readParagraphFormat(child(element, "pPr"), this.definitions),
      number: this.#clauses.next(this.listPlaces.of(child(element, "pPr"))),
      children: runs.map(({ run, element: own }) =>
        // Pictures are seen in the lowest lines.
        run.text.search(objectSigns) < 0 && this.#unseen.isUnseen(own, element, this.#behind)
          ? { ...run, hidden: true }
          : run,
      ),
      hasObjects,
    });
  }

  #readTable(element: XmlElement): Table {
    const behindCells = this.#unseen.behindTable(element, this.#behind);
    const columns = childrenNamed(child(element, "tblGrid"), "gridCol");
    return this.#remember<Table>(element, {
      width: readWidth(child(element, "tblPr", "tblW")),
      columnWidths: columns.map((column) => numberAttribute(column, "w") ?? 0),
      isMirrored: readSwitch(child(element, "tblPr"), "bidiVisual"),
      rows: descendants(element, "tr").map((row) =>
        this.#remember(row, {
          freeColumns: toNumber(valueAt(child(row, "trPr"), "gridBefore")),
          cells: descendants(row, "tc").map((cell) =>
            this.#readCell(cell, behindRow(row, behindCells)),
          ),
        }),
      ),
    });
  }

  #readCell(element: XmlElement, around: Behind): TableCell {
    const properties = child(element, "tcPr");
    return this.#remember<TableCell>(element, {
      width: readWidth(child(properties, "tcW")),
      columnSpan: toNumber(valueAt(properties, "gridSpan")),
      shading: readShading(properties),
      children: this.#readOn(
        behindCell(properties, around),
        element.children.filter((each) => each !== properties),
      ),
    });
  }
}
