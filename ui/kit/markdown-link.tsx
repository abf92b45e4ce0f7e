import type { ComponentProps } from "react";
import type { ExtraProps } from "streamdown/core";

/** A link whose text reads like the address of one site and that leads to another tells to which. */
export function MarkdownLink({ node, href = "", ...props }: ComponentProps<"a"> & ExtraProps) {
  const site = URL.parse(href)?.hostname ?? "";
  const isNamed = namedSites(textOf(node)).every((name) => isSameSite(name, site));
  return (
    <>
      <a href={href} {...props} />
      {site && !isNamed && <bdi className="text-2"> ({site})</bdi>}
    </>
  );
}

const textOf = (node: object = {}): string => {
  if ("value" in node) return String(node.value);
  return "children" in node ? (node.children as object[]).map(textOf).join("") : "";
};

/** At the start of a word, since a path may hold others. Many a library is called "Some.js". */
const siteName =
  /(?<!\S)[^\s\p{L}\p{N}]*(?:https?:\/\/)?((?:[\p{L}\p{N}-]+\.)+(?!js\b)\p{L}{2,})/giu;

const namedSites = (text: string): string[] =>
  Array.from(
    text.replaceAll(/\p{Cf}/gu, "").matchAll(siteName),
    ([, name]) => URL.parse(`http://${name}`)?.hostname ?? "",
  );

const isSameSite = (a: string, b: string) => `.${a}`.endsWith(`.${b}`) || `.${b}`.endsWith(`.${a}`);
