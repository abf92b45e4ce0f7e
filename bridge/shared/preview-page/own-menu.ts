/** Names the context menu that we render in the page of an app, where a recording leaves it out. */
export const ownMenuClass = "__velkrin_studio_menu__";

/** Tells the recorder that a right click opens that menu: the page has not answered it. */
export const ownMenuEvent = "__velkrin_studio_menu_opens__";
