export function escapeXmlText(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

export function escapeXmlAttribute(value: string | null | undefined): string {
  return escapeXmlText(value ?? "").replaceAll('"', "&quot;");
}

/** The ampersand goes last, so that "&amp;lt;" becomes "&lt;" and nothing further. */
export function decodeXmlText(text: string): string {
  return text.replaceAll("&lt;", "<").replaceAll("&gt;", ">").replaceAll("&amp;", "&");
}

/** Models also escape apostrophes, which we do not. */
export function decodeXmlAttribute(value: string): string {
  return decodeXmlText(value.replaceAll("&quot;", '"').replaceAll(/&(?:apos|#39);/g, "'"));
}

export function escapeRegExp(text: string): string {
  return text.replaceAll(/[.*+?^${}()|[\]\\]/g, "\\$&");
}
