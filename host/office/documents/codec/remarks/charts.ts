import { shownText } from "#bridge/shared/office/formula/cell-values.ts";
import { isDateOrTime } from "#bridge/shared/office/formula/number-formats.ts";
import type { OfficePackage } from "../office-package.ts";
import { child, descendants, toNumber, type XmlElement } from "../xml-reader.ts";
import { drawingsOf, paragraphsIn, type Place } from "./places.ts";

/** The charts of a document or slide hold their figures; those of a sheet draw its cells. */
export function chartsOf(archive: OfficePackage, place: Place): string[] {
  const drawings = drawingsOf(archive, place);
  const charts = [place.path, ...drawings]
    .flatMap((path) => archive.relationships(path))
    .filter(({ type }) => type === "chart");
  return charts.map(({ target }) => {
    const root = archive.xml(target);
    const title = titleOf(child(root, "chart"));
    // Such as "in thousands of euros".
    const axes = ["catAx", "dateAx", "valAx"]
      .flatMap((kind) => descendants(root, kind))
      .map(titleOf)
      .filter(Boolean);
    const rows = drawings.length > 0 ? [] : descendants(root, "ser").map(figuresOf);
    const head = `Chart${title && ` ${JSON.stringify(title)}`}${place.name && ` on ${place.name}`}${axes.length > 0 ? ` (${axes.join(", ")})` : ""}`;
    return rows.length > 0 ? `${head}: ${rows.join("; ")}` : head;
  });
}

/** It may be that of a cell. */
function titleOf(element: XmlElement | undefined): string {
  const title = child(element, "title");
  const fromCell = descendants(title, "v").map(({ text }) => text);
  return paragraphsIn(title) || fromCell.join(" ");
}

const maxChartPoints = 60;

/** Such as "Rent: 2025 900, 2026 950". */
function figuresOf(series: XmlElement): string {
  const labelOf = readLabels(child(series, "cat") ?? child(series, "xVal"));
  const points = [...pointsIn(child(series, "val") ?? child(series, "yVal"))];
  const shown = points
    .slice(0, maxChartPoints)
    .map(([at, value]) => [labelOf(at), value].filter(Boolean).join(" "));
  const rest = points.length > maxChartPoints ? ", ..." : "";
  const name = [...pointsIn(child(series, "tx")).values()].join(" ");
  return `${name && `${name}: `}${shown.join(", ")}${rest}`;
}

/** By their places. A share is stored as 0.25, and a day as the number 46023. */
function pointsIn(list: XmlElement | undefined): Map<number, string> {
  const [code] = descendants(list, "formatCode");
  const points = descendants(list, "pt").map((point): [number, string] => {
    const text = child(point, "v")?.text ?? "";
    const numberFormat = point.attributes.formatCode ?? code?.text ?? "";
    const number = toNumber(text);
    const isOther = isDateOrTime(numberFormat) || numberFormat.includes("%");
    const shown =
      number !== undefined && isOther && shownText({ text: "", style: { numberFormat } }, number);
    // A file also stores the noise of binary fractions.
    const plain = number === undefined ? text : String(Number(number.toPrecision(15)));
    return [Number(point.attributes.idx), shown || plain];
  });
  return new Map(points);
}

/** Such as "2025 May", where only the first month of each year names it. */
function readLabels(axis: XmlElement | undefined): (at: number) => string {
  const levels = descendants(axis, "lvl");
  const [inner, ...outer] = (levels.length > 0 ? levels : [axis]).map(pointsIn);
  return (at) => {
    const groups = outer.map((group) => [...group].findLast(([first]) => first <= at)?.[1]);
    return [...groups.toReversed(), inner?.get(at)].filter(Boolean).join(" ");
  };
}
