import type {
  DocumentBlock,
  DocumentSection,
  DocumentTree,
  OtherNode,
  Paragraph,
  Table,
  TableCell,
} from "#bridge/shared/office/document-tree.ts";
import type { WithSourceId } from "#bridge/shared/office/source.ts";
import { OfficePackage } from "../office-package.ts";
import { refuseEndless } from "../refuse-endless.ts";
import { withoutUndefined } from "../values.ts";
import { child, childrenNamed, descendants, toNumber, type XmlElement } from "../xml-reader.ts";
import { outerXml } from "../xml-writer.ts";
import { Definitions } from "./definitions.ts";
import { numberAttribute, valueAt } from "./markup.ts";
import { readPageSetup, readParagraphFormat, readShading, readWidth } from "./read-properties.ts";
import { readRuns } from "./read-runs.ts";

const embeddedObject = /<\w+:(drawing|pict|object|oMath)\b/;
const invisibleMarker = /(Start|End)$|^proofErr$/;

export function readDocument(source: Uint8Array): DocumentTree {
  const archive = OfficePackage.open(source);
  return { title: archive.title, sections: new ParsedDocument(archive).sections, source };
}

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
  /** The part that is being written, to which its links belong. */
  writtenPart: string;
  readonly #archive: OfficePackage;
  readonly #origins = new Map<string, Origin<object>>();

  constructor(archive: OfficePackage) {
    this.#archive = archive;
    this.path = archive.mainPart("document");
    this.writtenPart = this.path;
    const body = child(archive.xml(this.path), "body");
    if (!body) throw new Error("The document has no body");
    refuseEndless(body);
    this.body = body;
    this.definitions = new Definitions(archive, this.path);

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
  }

  linkTo(address: string): string {
    return this.#archive.relateToAddress(this.writtenPart, address);
  }

  /** Only once for each element: a second copy would repeat its bookmarks and picture ids. */
  takeOrigin<Node extends WithSourceId>({ sourceId = "" }: Node): Origin<Node> | undefined {
    const origin = this.#origins.get(sourceId);
    this.#origins.delete(sourceId);
    return origin as Origin<Node> | undefined;
  }

  #remember<Node extends object>(element: XmlElement, fields: Node): Node {
    const sourceId = String(element.start);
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
        .map(({ run }) => run.text)
        .join(""),
    );
    const other = this.#remember<OtherNode>(element, {
      text: lines.join("\n") || undefined,
      hidden: invisibleMarker.test(element.name) || undefined,
    });
    return { other };
  }

  #readParagraph(element: XmlElement): Paragraph {
    return this.#remember<Paragraph>(element, {
      ...readParagraphFormat(child(element, "pPr"), this.definitions),
      children: readRuns(element).map(({ run }) => run),
      hasObjects: embeddedObject.test(outerXml(element)) || undefined,
    });
  }

  #readTable(element: XmlElement): Table {
    const columns = childrenNamed(child(element, "tblGrid"), "gridCol");
    return this.#remember<Table>(element, {
      width: readWidth(child(element, "tblPr", "tblW")),
      columnWidths: columns.map((column) => numberAttribute(column, "w") ?? 0),
      rows: descendants(element, "tr").map((row) =>
        this.#remember(row, { cells: descendants(row, "tc").map((cell) => this.#readCell(cell)) }),
      ),
    });
  }

  #readCell(element: XmlElement): TableCell {
    const properties = child(element, "tcPr");
    return this.#remember<TableCell>(element, {
      width: readWidth(child(properties, "tcW")),
      columnSpan: toNumber(valueAt(properties, "gridSpan")),
      shading: readShading(properties),
      children: element.children
        .filter((each) => each !== properties)
        .map((each) => this.#readBlock(each)),
    });
  }
}
