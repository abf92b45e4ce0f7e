/**
 * Works out an element's ARIA role, from its role attribute first and otherwise from its tag or
 * input type. computeRole gives that role, or undefined if there is none, and roleAtReplay adds a
 * fallback for inputs left without one.
 */
const knownRoles = new Set(
  `alert alertdialog application article banner blockquote button caption cell checkbox code
  columnheader combobox complementary contentinfo definition deletion dialog directory document
  emphasis feed figure form generic grid gridcell group heading img insertion link list listbox
  listitem log main marquee math menu menubar menuitem menuitemcheckbox menuitemradio meter
  navigation none note option paragraph presentation progressbar radio radiogroup region row
  rowgroup rowheader scrollbar search searchbox separator slider spinbutton status strong subscript
  superscript switch tab table tablist tabpanel term textbox time timer toolbar tooltip tree
  treegrid treeitem`.split(/\s+/),
);

const tagRoles = new Map([
  ["button", "button"],
  ["textarea", "textbox"],
  ["nav", "navigation"],
  ["img", "img"],
  ...["h1", "h2", "h3", "h4", "h5", "h6"].map((tag) => [tag, "heading"] as const),
]);

const inputRoles = new Map([
  ["checkbox", "checkbox"],
  ["radio", "radio"],
  ["range", "slider"],
  ["search", "searchbox"],
  ["number", "spinbutton"],
  ...["button", "submit", "reset", "image"].map((type) => [type, "button"] as const),
  ...["text", "email", "tel", "url"].map((type) => [type, "textbox"] as const),
]);

export function computeRole(element: Element): string | undefined {
  const named = element.getAttribute("role")?.toLowerCase().split(/\s+/);
  // The first known name wins, so "foo Button" gives "button". An empty attribute or one with only
  // unknown names falls through to the implicit role.
  return named?.find((role) => knownRoles.has(role)) ?? implicitRole(element);
}

function implicitRole(element: Element): string | undefined {
  const tag = element.localName;
  if (tag === "a") return element.hasAttribute("href") ? "link" : undefined;
  // Without a size attribute, size is 0, so a plain select is a combobox, while size="4" makes it
  // a listbox.
  if (element instanceof HTMLSelectElement)
    return element.multiple || element.size > 1 ? "listbox" : "combobox";
  if (!(element instanceof HTMLInputElement)) return tagRoles.get(tag);
  const role = inputRoles.get(element.type);
  // A linked datalist turns an email input into a combobox, but a number input stays a spinbutton.
  return element.list && (role === "textbox" || role === "searchbox") ? "combobox" : role;
}

/** Playwright also gives a role to password, date and file inputs, which have none in ARIA. */
export function roleAtReplay(element: Element): string | undefined {
  const role = computeRole(element);
  // A role already found is kept, so a file input with role="link" stays a link.
  if (role || !(element instanceof HTMLInputElement)) return role;
  return element.type === "file" ? "button" : "textbox";
}
