import type { XmlElement } from "./xml-reader.ts";

const microsoft = "http://schemas.microsoft.com/office/";
/** What today's programs know beside the standard. */
const knownExtensions = new Set(
  `word/2010/wordprocessingCanvas word/2010/wordprocessingDrawing word/2010/wordprocessingGroup
  word/2010/wordprocessingInk word/2010/wordprocessingShape word/2010/wordml word/2012/wordml
  word/2015/wordml/symex word/2016/wordml/cid word/2018/wordml word/2018/wordml/cex
  word/2020/wordml/sdtdatahash word/2023/wordml/word16du
  drawing/2007/8/2/chart drawing/2010/main drawing/2010/slicer drawing/2012/chart
  drawing/2012/slicer drawing/2012/timeslicer drawing/2014/chartex drawing/2014/main
  drawing/2015/9/8/chartex drawing/2015/10/21/chartex drawing/2016/5/9/chartex
  drawing/2016/5/10/chartex drawing/2016/5/11/chartex drawing/2016/5/12/chartex
  drawing/2016/5/13/chartex drawing/2016/5/14/chartex drawing/2016/ink drawing/2017/model3d
  mac/drawingml/2008/main powerpoint/2010/main powerpoint/2012/main powerpoint/2015/09/main
  powerpoint/2015/10/main powerpoint/2016/sectionzoom powerpoint/2016/slidezoom
  powerpoint/2016/summaryzoom spreadsheetml/2009/9/main spreadsheetml/2009/9/ac
  spreadsheetml/2010/11/main spreadsheetml/2010/11/ac spreadsheetml/2014/11/main
  spreadsheetml/2015/02/main`.match(/\S+/g),
);

const neededFallback = /<[\w:]*(?:txbxContent|symEx)\b/;

/**
 * A file may hold several forms of one thing. Programs show the first choice of which they know all that it needs, or
 * else the fallback, so a stranger could write an account there that nobody but us would read. What is shown has
 * the name "Choice" from here on, and the others are empty. Only text boxes and emoji need their fallback: it changes
 * with them, or has their text.
 */
export function nameShownAlternative(forms: XmlElement, around: readonly XmlElement[]): void {
  const addressOf = (prefix: string, choice: XmlElement) =>
    [choice, forms, ...around.toReversed()]
      .map(({ attributes }) => attributes[`xmlns:${prefix}`])
      .find((address) => address !== undefined) ?? "";
  const isKnown = (choice: XmlElement) =>
    (choice.attributes.Requires ?? "")
      .split(/\s+/)
      .every((prefix) => knownExtensions.has(addressOf(prefix, choice).replace(microsoft, "")));
  const shown = forms.children.find((form) => form.name === "Fallback" || isKnown(form));
  const needsFallback = neededFallback.test(forms.source.slice(forms.start, forms.end));
  for (const form of forms.children) {
    if (form === shown) form.name = "Choice";
    else if (form.name === "Choice") form.name = "OtherChoice";
    if (form !== shown && !(form.name === "Fallback" && needsFallback)) form.children = [];
  }
}
