/*
 * Writes a column chart with one series as a chart part of its own, along with an embedded
 * workbook that holds the same data, and returns the frame that shows it on a slide. The parts are
 * made from the inside out, since each refers to the next by a relationship id: the workbook, then
 * the chart that names it, then the link from the slide. The formulas of the series rely on how
 * the sheet is laid out, with headings in row 1, categories in column A and values in column B.
 */
import type { ColumnChart, TextFormat } from "#bridge/shared/office/presentation-tree.ts";
import { namespaces, officeContentType, type OfficePackage } from "../office-package.ts";
import { writeWorkbook } from "../xlsx/write-workbook.ts";
import { escapeXml, type Markup, tag, valueTag } from "../xml-writer.ts";
import { prefixes, solidFill, writeLine } from "./markup.ts";
import { writeGraphicFrame } from "./write-shapes.ts";
import { writeTextBody, writeTextFormat } from "./write-text.ts";

const chartPrefixes = { ...prefixes, "xmlns:c": namespaces.chart };
/**
 * The ids only have to differ within the chart. The bar chart lists both, and each axis names the
 * other as the one it crosses.
 */
const [categoryAxis, valueAxis] = [1, 2];

const c = (name: string, ...content: Markup[]) => tag(`c:${name}`, {}, content);
/** One element with a `val` for each entry. */
const settings = (entries: Record<string, string | number | boolean>) =>
  Object.entries(entries).map(([name, value]) => valueTag(`c:${name}`, value));

const transparent = c("spPr", tag("a:noFill"), writeLine("a:ln", undefined));

/** Adds the chart and the workbook with its data, and returns the frame for the slide. */
export function addChart(
  archive: OfficePackage,
  slidePath: string,
  chart: ColumnChart,
  id: number,
) {
  const { categories, series } = chart;
  // The heading row has a blank corner and the series name in B1. Two categories then fill A2 to
  // B3, which is what the ranges in writeSeries point at.
  const rows = [["", series.name], ...categories.map((name, at) => [name, series.values[at]])].map(
    (values) => ({ cells: values.map((value) => ({ value })) }),
  );
  const dataPath = archive.freePath("ppt/embeddings/chartData#.xlsx");
  // cellReference repeats this sheet name in its formulas, so the two must change together.
  const data = writeWorkbook({ worksheets: [{ name: "Sheet1", rows }] });
  archive.add(dataPath, officeContentType("spreadsheetml.sheet"), data);

  const path = archive.freePath("ppt/charts/chart#.xml");
  // Has to come before the markup of the chart, which carries this id to find its workbook.
  const dataId = archive.relate(path, "package", dataPath);
  const chartSpace = tag(
    "c:chartSpace",
    chartPrefixes,
    settings({ roundedCorners: false }),
    writeChart(chart),
    transparent,
    tag("c:externalData", { "r:id": dataId }, settings({ autoUpdate: false })),
  );
  archive.add(path, officeContentType("drawingml.chart+xml"), chartSpace);
  // The prefix is declared on the element itself, so the link does not depend on what the root of
  // the slide declares.
  const link = { "xmlns:c": namespaces.chart, "r:id": archive.relate(slidePath, "chart", path) };
  const identity = { id, name: `Chart ${id - 2}` };
  return writeGraphicFrame(identity, chart, namespaces.chart, tag("c:chart", link));
}

function writeChart(chart: ColumnChart): string {
  const { title, axes } = chart;
  const titleText = writeTextBody("c:rich", tag("a:bodyPr"), [{ children: [title] }]);
  // The calls to settings are split because the chart schema fixes the order of the elements. It
  // also allows crossBetween on the value axis alone. Labels at "low" stay at the edge of the
  // plot, so negative columns do not run through them.
  const axis = (name: string, id: number, axPos: string, crossAx: number, gridlines?: string) =>
    c(
      name,
      settings({ axId: id }),
      c("scaling", settings({ orientation: "minMax" })),
      settings({ delete: false, axPos }),
      gridlines && c("majorGridlines", c("spPr", writeLine("a:ln", gridlines))),
      settings({ majorTickMark: "out", minorTickMark: "none", tickLblPos: "low" }),
      c("spPr", writeLine("a:ln", axes.color)),
      textProperties(axes.labels),
      settings({ crossAx, crosses: "autoZero" }),
      id === valueAxis && settings({ crossBetween: "between" }),
    );
  // The ids listed in barChart must be those of the two axes that follow it, or the columns have
  // no axes to be drawn against.
  return c(
    "chart",
    c("title", c("tx", titleText), settings({ overlay: false })),
    settings({ autoTitleDeleted: false }),
    c(
      "plotArea",
      c("layout"),
      c(
        "barChart",
        settings({ barDir: "col", grouping: "clustered", varyColors: false }),
        writeSeries(chart),
        settings({ gapWidth: 150, overlap: 0 }),
        [categoryAxis, valueAxis].map((axId) => settings({ axId })),
      ),
      axis("catAx", categoryAxis, "b", valueAxis),
      axis("valAx", valueAxis, "l", categoryAxis, axes.gridlineColor),
      transparent,
    ),
    settings({ plotVisOnly: true, dispBlanksAs: "span" }),
  );
}

function writeSeries({ categories, series, valueLabels }: ColumnChart): string {
  // Data starts in row 2, so the last row is the number of categories plus one: four categories
  // give $B$2:$B$5 for column B.
  const range = (column: string) => `$${column}$2:$${column}$${categories.length + 1}`;
  // Without invertIfNegative set to false, a program may draw columns below zero in another fill
  // than the series colour.
  return c(
    "ser",
    settings({ idx: 0, order: 0 }),
    c("tx", cellReference("str", "$B$1", [series.name])),
    c("spPr", solidFill(series.color)),
    settings({ invertIfNegative: false }),
    c(
      "dLbls",
      tag("c:numFmt", { formatCode: valueLabels.numFmt, sourceLinked: false }),
      textProperties(valueLabels),
      settings({ showLegendKey: false, showVal: true, showCatName: false, showSerName: false }),
      settings({ showPercent: false, showBubbleSize: false }),
    ),
    c("cat", cellReference("str", range("A"), categories)),
    c("val", cellReference("num", range("B"), series.values)),
  );
}

/** With a copy of the values, from which the chart is drawn. */
function cellReference(type: "str" | "num", range: string, values: (string | number)[]): string {
  // Points count from 0, unlike the rows of the sheet. The content of an element is markup, so a
  // category such as "R&D" must be escaped here. Only a cache of numbers may have a format code.
  const cache = c(
    `${type}Cache`,
    type === "num" && c("formatCode", "General"),
    settings({ ptCount: values.length }),
    values.map((value, idx) => tag("c:pt", { idx }, c("v", escapeXml(String(value))))),
  );
  return c(`${type}Ref`, c("f", `Sheet1!${range}`), cache);
}

/**
 * The paragraph has no runs: its default format sets the look of text that the program makes
 * itself, such as axis labels and the values on the columns.
 */
function textProperties(format: TextFormat): string {
  const paragraph = tag("a:p", {}, tag("a:pPr", {}, writeTextFormat("a:defRPr", format)));
  return c("txPr", tag("a:bodyPr"), tag("a:lstStyle"), paragraph);
}
