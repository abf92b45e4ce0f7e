/** Names the context menu that we render in the page of an app, where a recording leaves it out. */
export const ownMenuClass = "__velkrin_studio_menu__";
