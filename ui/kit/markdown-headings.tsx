import type { ReactNode } from "react";

/** Under the title of the page. */
const topLevel = 2;
const headingTags = ["h1", "h2", "h3", "h4", "h5", "h6"] as const;

/**
 * The tag, and so the look, is what the text says. Screen readers get levels without gaps, since a
 * model starts at any level and skips some.
 */
export const headingElements = Object.fromEntries(
  headingTags.map((Tag) => [
    Tag,
    ({ id, className, children }: { id?: string; className?: string; children?: ReactNode }) => (
      <Tag ref={followHeading} id={id} className={className}>
        {children}
      </Tag>
    ),
  ]),
);

const waitingTexts = new Set<Element>();

/** A text is rendered in segments that know nothing of each other, so its order is read off the page. */
function followHeading(heading: HTMLElement | null): void {
  const text = heading?.closest("[data-markdown]");
  if (!text || waitingTexts.has(text)) return;
  waitingTexts.add(text);
  queueMicrotask(() => {
    waitingTexts.delete(text);
    setHeadingLevels(text);
  });
}

function setHeadingLevels(text: Element): void {
  let parentTags: string[] = [];
  for (const heading of text.querySelectorAll(headingTags.join())) {
    parentTags = parentTags.filter((tag) => tag < heading.tagName);
    heading.ariaLevel = String(topLevel + parentTags.length);
    parentTags.push(heading.tagName);
  }
}
