import type { OfficePackage } from "../office-package.ts";
import { child, descendants, type XmlElement } from "../xml-reader.ts";
import { drawingsOf, paragraphsIn, type Place } from "./places.ts";

/** The charts of a document or slide hold their figures; those of a sheet draw its cells. */
export function chartsOf(archive: OfficePackage, place: Place): string[] {
  const drawings = drawingsOf(archive, place);
  const charts = [place.path, ...drawings]
    .flatMap((path) => archive.relationships(path))
    .filter(({ type }) => type === "chart");
  return charts.map(({ target }) => {
    const root = archive.xml(target);
    const title = paragraphsIn(child(root, "chart", "title"));
    const rows = drawings.length > 0 ? [] : descendants(root, "ser").map(figuresOf);
    const head = `Chart${title && ` ${JSON.stringify(title)}`}${place.name && ` on ${place.name}`}`;
    return rows.length > 0 ? `${head}: ${rows.join("; ")}` : head;
  });
}

const maxChartPoints = 60;

/** Such as "Rent: 2025 900, 2026 950". */
function figuresOf(series: XmlElement): string {
  const pointsOf = (...names: string[]) => {
    const values = names.flatMap((name) => descendants(child(series, name), "pt"));
    return new Map(values.map((point) => [point.attributes.idx, child(point, "v")?.text ?? ""]));
  };
  const labels = pointsOf("cat", "xVal");
  const points = [...pointsOf("val", "yVal")].map(([at, value]) =>
    [labels.get(at), value].filter(Boolean).join(" "),
  );
  const rest = points.length > maxChartPoints ? ", ..." : "";
  const name = [...pointsOf("tx").values()].join(" ");
  return `${name && `${name}: `}${points.slice(0, maxChartPoints).join(", ")}${rest}`;
}
