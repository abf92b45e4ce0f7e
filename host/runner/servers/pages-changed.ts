/** Printed by the server for folders of pages, which can't update a page as a framework's can. */
export const pagesChangedLine = "The pages have changed";
